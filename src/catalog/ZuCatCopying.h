#pragma once

// Copies a photo. The copy has an original file of its own and the photo's present edits. Later
// changes to one don't affect the other.
//
// The copy gets the thumbnails and the preview that are on this device. Call
// `HxZuRenditionServer::prepareForCopyP` first, which downloads the latest ones. Any that the
// device still has only of an earlier look, or not at all, are made for the copy later: by this
// device from the original, or by the service.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatCopying {

/// The albums to which the copy is added: all albums of the photo, or only one of them.
struct Albums {
  static Albums all() { return {}; }
  static Albums only(std::string_view albumId) { return {std::string(albumId)}; }
  std::string id = {};  ///< empty for all
};

/// Resolves with the copy's id. Fails with "originalNotFound" if neither this device nor the
/// service has the photo's original.
Running<std::string> copyPhotoP(Catalog& catalog, std::string photoId,
                                Albums albums = Albums::all());

}  // namespace talvo::ZuCatCopying
