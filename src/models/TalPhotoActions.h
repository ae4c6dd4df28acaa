#pragma once

// Actions for the photos that the user has selected in a grid.

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"
#include "media/LkExportJpegService.h"

namespace talvo::TalPhotoActions {

/// Deletes photos. Opening this model deselects all photos (catalog/ZuCatSelection.h). The value's
/// field `canDelete` is true if the user may be able to delete at least one of the photos from the
/// event "setAssets"; at most `limit` of them are checked. `result` is the status of the last
/// deletion, "data" or "error".
Ref<HxModel> photoDeletion(const Ref<Catalog>& catalog, std::optional<size_t> limit);

/// Returns how this device saves photos, with their edits or as they were taken. Computers and
/// Android devices save them as files, other phones and tablets in their photo library.
LkExportJpegService::Kind savingKind(bool asTaken);
/// Saves photos with their edits. The value's field `progress` is the number of the photo that is
/// being saved. In the end, `result` is true. If a photo couldn't be saved, the value becomes an
/// error, which is a message for the user.
Ref<HxModel> photoExporting(const Ref<Catalog>& catalog, const Table& assetIds);
/// Prepares photos for sharing. The value's field `progress` goes from 0 to 1. In the end, `result`
/// has a record for each photo's id: `preview`, a JPEG, and `caption`.
Ref<HxModel> photoSharing(const Ref<Catalog>& catalog, const Table& assetIds);
/// Resolves with a JPEG of one photo for sharing.
Promise<Value> jpegToShareP(Catalog& catalog, std::string assetId);

/// Resolves with whether photos are being uploaded or imported.
Promise<bool> hasOngoingCatalogWorkP(Catalog& catalog);

/// Creates an album and adds photos to it. The value's field `existingAlbumNames` has the names
/// that are taken.
Ref<HxModel> photoAddToNewAlbum(const Ref<Catalog>& catalog);
/// Adds photos to an existing album. The value has `previews` (a record of `preview1` and
/// `preview2`, the thumbnails of the first two photos), `previewCount` (the number of these
/// thumbnails), and `previewDescription` (a text such as "12 Photos").
Ref<HxModel> photoAddToExistingAlbum(const Ref<Catalog>& catalog, const Table& assetIds);
Ref<HxModel> removeEventName(const Ref<Catalog>& catalog);

}  // namespace talvo::TalPhotoActions
