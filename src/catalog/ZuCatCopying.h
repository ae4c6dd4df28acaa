#pragma once

// Copying a photo. The copy has an original of its own, the present edits, and a life of its own
// from then on.
//
// It takes its pictures from this device: without a thumbnail here no screen would ever show it.
// `HxZuRenditionServer::prepareForCopyP` fetches what is missing.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatCopying {

/// Into which of the photo's albums the copy goes, too.
struct Albums {
  static Albums all() { return {}; }
  static Albums only(std::string_view albumId) { return {std::string(albumId)}; }
  std::string id = {};  ///< empty for all
};

/// Gives the copy's id; ("error", "originalNotFound") for a photo whose original is nowhere.
Running<std::string> copyPhotoP(Catalog& catalog, std::string photoId,
                                Albums albums = Albums::all());

}  // namespace talvo::ZuCatCopying
