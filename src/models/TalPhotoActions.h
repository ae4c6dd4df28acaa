#pragma once

// What the user does with photos picked in a grid.

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"
#include "media/LkExportJpegService.h"

namespace talvo::TalPhotoActions {

/// Deletes them. `canDelete` says whether any of the photos told by "setAssets" may be deleted, as
/// far as so many of them tell; `result` how the last deletion went: "data" or "error".
Ref<HxModel> photoDeletion(const Ref<Catalog>& catalog, std::optional<size_t> limit);

/// How photos are saved here, with their edits or as they were taken: into the photo library of a
/// phone or tablet; elsewhere, and on Android, as files.
LkExportJpegService::Kind savingKind(bool asTaken);
/// Saves them, with their edits. `progress` is the place of the photo in hand, `result`
/// true or an error with what to tell the user.
Ref<HxModel> photoExporting(const Ref<Catalog>& catalog, const Table& assetIds);
/// Gets them ready to be shared: `progress` goes from 0 to 1; `result` has by their ids the
/// `preview`, a JPEG, and the `caption` of each.
Ref<HxModel> photoSharing(const Ref<Catalog>& catalog, const Table& assetIds);
/// The JPEG of one of them. An error is for the user.
Promise<Value> jpegToShareP(Ref<Catalog> catalog, std::string assetId);

/// Whether photos are sent or taken in.
Promise<bool> hasOngoingCatalogWorkP(Catalog& catalog);

/// Puts them into an album yet to be made. `existingAlbumNames` are taken.
Ref<HxModel> photoAddToNewAlbum(const Ref<Catalog>& catalog);
/// Puts them into an album. `previews` are `preview1` and `preview2`, with their `previewCount` and
/// a `previewDescription`.
Ref<HxModel> photoAddToExistingAlbum(const Ref<Catalog>& catalog, const Table& assetIds);
Ref<HxModel> removeEventName(const Ref<Catalog>& catalog);

}  // namespace talvo::TalPhotoActions
