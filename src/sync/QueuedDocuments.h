#pragma once

// What the steps of UploadQueues.h have in common: how they take documents from the queue, and what
// they do with those that couldn't be sent.

#include "sync/HxZuSyncCycle.h"

namespace talvo::QueuedDocuments {

using HxZuSyncCycle::Context;
using Text = std::string_view;

struct Waiting {
  std::string docId;
  int64_t changeCounter;
};
inline constexpr double kAtOnce = 5;

/// What to send next: the first rows of the queue without what is postponed; if there are none,
/// those whose pause is over. The news that are on their way may lack it, and are asked for anew.
Promise<Rows> rowsP(Context context, std::string sql, Values arguments = {},
                    Postponed::Which without = Postponed::Which::all);
/// For an address: with ";" between them.
std::string joined(const std::vector<std::string>& ids);

Promise<Table> documentP(const Context& context, Text type, Text id);

/// Deletes here what the service no longer has.
Promise<void> deleteHereP(const Context& context, Text type, Text id);
Promise<void> deleteHereP(const Context& context, Text type, const std::vector<Waiting>& gone);

/// Forgets what was postponed once it has changed, or needn't be sent any more.
Promise<void> reviewPostponedP(Context context);
void postpone(const Context& context, const std::vector<Waiting>& documents, const Value& failure);
/// Has the document wait behind all others of its kind.
Promise<void> bumpUploadWaveP(Context context, std::string type, std::string id, int uploadOrder);

}  // namespace talvo::QueuedDocuments
