/*
 * Picks the next documents to upload, and keeps the list of postponed ones in step with the upload
 * queue. `rowsP` hands that list to its query as ids to leave out, `postpone` adds to it after a
 * failure, and `reviewPostponedP` drops the entries that no longer match the index. They all work
 * on the one `Postponed` in `context.state`.
 */
#include "sync/QueuedDocuments.h"

#include "documents/Document.h"
#include "util/LkStringUtils.h"

namespace talvo {

Promise<Rows> QueuedDocuments::rowsP(Context context, std::string sql, Values arguments) {
  const Ref<HxIndexStore> index = context.download.indexStore;
  const Postponed& postponed = context.state->postponed;
  Rows rows;
  // Documents that never failed go first. If there are none, or if it is the turn of the postponed
  // ones, the second query leaves out only ids that are still pausing, so that due retries take
  // their place in the query's own order.
  if (!postponed.empty() && !context.state->isTurnOfPostponed)
    rows = co_await index->queryP(sql, arguments, postponed.ids());
  if (rows.empty())
    rows = co_await index->queryP(sql, arguments, postponed.ids(Postponed::Which::pausing));
  if (!rows.empty()) HxZuDownloadTask::discardNextPage();
  co_return rows;
}

std::string QueuedDocuments::joined(const std::vector<std::string>& ids) {
  return LkStringUtils::join(ids, "%3B");
}

Promise<Table> QueuedDocuments::documentP(const Context& context, Text type, Text id) {
  return context.download.docStore->docValueOnceP(type, id)->mapDataP(
      [](const Table& document, const Value&) { return document; });
}

Promise<void> QueuedDocuments::deleteHereP(const Context& context, Text type, Text id) {
  const Table entry{{"_id", id}, {"deleted", true}};
  return HxZuDownloadTask::receiveP(context.download, Table::list({entry}), type);
}

Promise<void> QueuedDocuments::deleteHereP(const Context& context, Text type,
                                           const std::vector<PendingUpload>& gone) {
  Table ids;
  for (const PendingUpload& each : gone) {
    context.state->postponed.remove(each.docId);
    ids.append(each.docId);
  }
  // The deletions can go on after this call returns, so the lambda owns a copy of `type`, which is
  // only a view.
  return Promise<void>(LkPromises::allP(
      [context, type = std::string(type)](Text id) { return deleteHereP(context, type, id); }, ids,
      kMaxParallel));
}

// A document in conflict gives no row, so the review below forgets it like one that has left the
// queue.
constexpr const char* kPostponed = R"(
    SELECT docId, changeCounter FROM zuUploadStatus JOIN TEMP_ids USING( docId )
    WHERE zuUploadStatus != '_conflict')";

Promise<void> QueuedDocuments::reviewPostponedP(Context context) {
  Postponed& postponed = context.state->postponed;
  if (postponed.empty()) co_return;
  // The loop below runs over this copy, so it can remove entries from `postponed` on the way.
  const Table ids = postponed.ids();
  const Rows rows = co_await context.download.indexStore->queryP(kPostponed, {}, ids);
  std::map<Text, int64_t> waiting;
  for (auto [id, counter] : rows.as<Text, int64_t>()) waiting.emplace(id, counter);
  for (const Value& id : ids.items()) {
    auto found = waiting.find(id.text());
    if (found == waiting.end() || !postponed.has(id.text(), found->second))
      postponed.remove(id.text());
  }
}

// A refusal counts as lasting: the pauses may then grow to 600 seconds instead of 30.
void QueuedDocuments::postpone(const Context& context, const std::vector<PendingUpload>& documents,
                               const Value& failure, bool isRefused) {
  for (const PendingUpload& each : documents)
    context.state->postponed.add(each.docId, each.changeCounter, failure.toText(), isRefused);
}

Promise<Table> QueuedDocuments::bumpUploadWaveP(Context context, std::string type, std::string id) {
  const Rows rows =
      co_await context.download.indexStore->queryP("SELECT max( uploadWave ) FROM zuUploadStatus");
  Table overlay;
  // One more than the highest wave in the queue: 5 if that is 4, and never less than 2.
  Document::uploadWave.set(overlay, std::max<int64_t>(1, rows[0].integer(0)) + 1);
  co_await context.download.docStore->editP(type, id, overlay);
  co_return documentP(context, type, id);
}

}  // namespace talvo
