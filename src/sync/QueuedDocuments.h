#pragma once

// Functions that the upload steps in UploadQueues.h share: how they take documents from the upload
// queue, and what they do with documents that couldn't be uploaded.

#include "sync/HxZuSyncCycle.h"

namespace talvo::QueuedDocuments {

using HxZuSyncCycle::Context;
using Text = std::string_view;

/// A document that waits to be uploaded, and its change counter.
struct PendingUpload {
  std::string docId;
  int64_t changeCounter;
};
/// How many albums have their photos updated, or documents are deleted here, in parallel.
inline constexpr double kMaxParallel = 5;

/// Runs a query on the upload queue, and returns the next documents to upload. The query has to
/// leave out the ids in the table `TEMP_ids`, which are those of postponed documents. Those whose
/// pause is over are returned if there are no others. In every second cycle they are returned in
/// their normal order.
///
/// If anything is returned, the page of updates that was downloaded in advance is discarded, since
/// it may not contain the uploads.
Promise<Rows> rowsP(Context context, std::string sql, Values arguments = {});
/// Joins ids for use in a URL, separated by an escaped ";".
std::string joined(const std::vector<std::string>& ids);

Promise<Table> documentP(const Context& context, Text type, Text id);

/// Deletes a document on this device that the service no longer has, with its memberships.
Promise<void> deleteHereP(const Context& context, Text type, Text id);
/// Does the same for several documents of one type, which are then no longer postponed.
Promise<void> deleteHereP(const Context& context, Text type,
                          const std::vector<PendingUpload>& gone);

/// Forgets the postponed documents that have changed since, or that don't have to be uploaded any
/// more.
Promise<void> reviewPostponedP(Context context);
void postpone(const Context& context, const std::vector<PendingUpload>& documents,
              const Value& failure, bool isRefused);
/// Moves the document behind all others that have the same upload order. Returns the document as it
/// is afterwards.
Promise<Table> bumpUploadWaveP(Context context, std::string type, std::string id);

}  // namespace talvo::QueuedDocuments
