#pragma once

// The steps of a sync cycle that send what waits in the catalog's table `zuUploadStatus`. Each
// gives whether anything moved; what a document or the service is to blame for is postponed.

#include "sync/HxZuSyncCycle.h"

namespace talvo::UploadQueues {

using HxZuSyncCycle::Context;

/// A condition for rows of that table, with the user's id as its argument. What others who use this
/// device have said, or taken back, waits until they sign in: the service would take it for the
/// user's words.
inline constexpr const char* kIsNotOfOthers = R"(
    ( docType != 'comment' OR NOT EXISTS(
      SELECT 1 FROM comment WHERE comment.docId == zuUploadStatus.docId AND author_id != ? ) ))";

/// Up to 100 photos that were deleted here, in one request.
Promise<bool> processDeleteQueueP(Context context);

enum class Urgency : bool { all, beforeMemberships };
/// Up to four documents of the kind that comes first; more, as long as the service refuses them.
Promise<bool> processUploadQueueP(Context context, Urgency urgency);

/// Up to 50 photos that were put into albums or taken out.
Promise<bool> processAlbumAssetQueueP(Context context);

}  // namespace talvo::UploadQueues
