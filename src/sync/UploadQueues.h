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

/// `beforeMemberships` are the documents that the service needs before photos can be added to
/// albums, and deleted comments.
enum class Urgency : bool { all, beforeMemberships };
/// Uploads up to four documents that have the same upload order. If the service refuses all of
/// them, continues with the next ones.
Promise<bool> processUploadQueueP(Context context, Urgency urgency);

/// Uploads up to 50 removals of photos from albums. If none of them succeeds, or there are none,
/// then uploads up to 50 additions, unless `onlyRemovals` is true.
Promise<bool> processAlbumAssetQueueP(Context context, bool onlyRemovals);

}  // namespace talvo::UploadQueues
