#pragma once

// The steps of a sync cycle that upload changes. The catalog's index table `zuUploadStatus` lists
// what has to be uploaded. Each step resolves with whether it made any progress. A failure that
// concerns a document or the service doesn't end a step: the document is postponed.

#include "sync/HxZuSyncCycle.h"

namespace talvo::UploadQueues {

using HxZuSyncCycle::Context;

/// SQL condition for rows of `zuUploadStatus`, with the user's id as its argument. It excludes
/// comments that other users have written or deleted on this device. These wait until their authors
/// sign in: the service would attribute them to the current user.
inline constexpr const char* kIsNotOfOthers = R"(
    ( docType != 'comment' OR NOT EXISTS(
      SELECT 1 FROM comment WHERE comment.docId == zuUploadStatus.docId AND author_id != ? ) ))";

/// Uploads up to 100 deletions of photos, in one request.
Promise<bool> processDeleteQueueP(Context context);

// What `processUploadQueueP` uploads: conditions for the column `uploadOrder`, whose values are in
// transfers/HxZuSyncConstants.h.

/// Changes and copies of photos that other people already see, and deletions.
inline constexpr const char* kChanges = "uploadOrder == 0";
/// Albums, then shares, then the fields of new photos.
inline constexpr const char* kFields = "uploadOrder BETWEEN 1 AND 3";
/// Comments, then renditions, then originals.
inline constexpr const char* kEverythingElse = "uploadOrder > 3";
/// Uploads up to four documents that have the same upload order.
Promise<bool> processUploadQueueP(Context context, const char* condition);

// Both of these upload up to 50 memberships.

/// Removes photos from albums.
Promise<bool> processDeleteAlbumAssetQueueP(Context context);
/// Adds photos to albums.
Promise<bool> processCreateAlbumAssetQueueP(Context context);

}  // namespace talvo::UploadQueues
