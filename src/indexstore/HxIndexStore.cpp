/*
 * Sends SQL queries to a worker thread and turns its replies into rows or plain values. A query
 * that runs once is a single request, whose block of bytes is wrapped in Rows. A live query goes
 * through askB, which asks again when the SQL or an argument changes, and then through answersB,
 * which chooses the first value, keeps equal answers identical and fills the cache. Live results
 * are registered as close targets of the store, as is the worker itself.
 */
#include "indexstore/HxIndexStore.h"

#include <algorithm>

#include "core/HxUnknown.h"
#include "core/Universe.h"
#include "core/WeakCache.h"
#include "indexstore/HxIndexStoreMessages.h"
#include "indexstore/IndexSource.h"
#include "util/LkBucketBrigade.h"

namespace talvo {

namespace Messages = HxIndexStoreMessages;

/// Caches the latest answers by the `cacheKey` of their queries.
struct HxIndexStore::Answers {
  // An empty key finds nothing. A hit passes through `recent` once more, just like an answer that
  // is being stored.
  std::optional<Rows> find(const std::string& key) {
    std::optional<Value> found = key.empty() ? std::nullopt : byKey.find(key);
    if (!found) return std::nullopt;
    return Parameter<Rows>::read(recent(*found));
  }
  // Ignores an empty key, which is how queries without a `cacheKey` stay out of the cache.
  void put(const std::string& key, const Rows& rows) {
    if (!key.empty()) byKey.put(key, recent(Value(rows)));
  }
  WeakTable byKey;
  LkBucketBrigade recent{5};
};

HxIndexStore::HxIndexStore(const Ref<HxDocStore>& documents, std::string_view definition)
    : HxIndexStore(definition, IndexSource::idOf(*documents)) {}
HxIndexStore::HxIndexStore(const Ref<ZuDocStore>& documents, std::string_view definition)
    : HxIndexStore(definition, IndexSource::idOf(*documents)) {}
// Both public constructors end here, with the documents reduced to their id. The answers are
// shared because the closures of live queries hold them too.
HxIndexStore::HxIndexStore(std::string_view definition, const std::string& docStoreId)
    : worker_(make<HxWorkerThread>(definition, docStoreId)), answers_(std::make_shared<Answers>()) {
  addCloseTarget(worker_);
  mustClose();
}

// The empty encoder leaves the reply as a block of bytes, which Rows reads.
Promise<Rows> HxIndexStore::queryP(std::string_view sql, const Values& arguments,
                                   const std::optional<Table>& tempIds) {
  return encodedP("", sql, arguments, tempIds)->mapDataP([](const Ref<DataBlob>& block) {
    return Rows(block->bytes());
  });
}

Behavior<Rows> HxIndexStore::queryB(std::string_view sql, const Values& arguments,
                                    const LiveOptions& options) {
  return answersB(sql, arguments, options);
}
Behavior<Rows> HxIndexStore::queryB(const Behavior<std::string>& sql, const Values& arguments,
                                    const LiveOptions& options) {
  return answersB(sql, arguments, options);
}

namespace {

/// Follows the worker's answers to a live query. Sends one request for each combination of inputs.
AnyBehavior askB(const Ref<HxWorkerThread>& worker, const Value& sql, const Values& arguments,
                 const LiveOptions& options) {
  bool hasDynamicSql = LkReactive::isBehavior(sql);
  bool hasDynamicArguments = std::ranges::any_of(arguments, &LkReactive::isBehavior);
  bool isDebugged = Universe::current().process().debug();
  // Taken here rather than in `ask`, which runs again for later inputs, when the caller of queryB
  // is no longer on the stack.
  std::string threadName = isDebugged ? Universe::current().name() : "";
  std::string traceback = isDebugged ? HxDebugTraceback::traceback().toBytes() : "";

  auto ask = [=](std::string sql, Args arguments) -> AnyBehavior {
    // As long as an argument is unknown there is nothing to ask.
    if (std::ranges::any_of(arguments, &HxUnknown::isUnknown))
      return LkReactive::constantB(HxUnknown::value());
    // An input can still change after the store was closed. This fails the query instead of
    // sending a request to a closed worker.
    if (worker->hasBeenOrWillBeClosed()) throw Error("queryB running after index store closed");
    // Only inputs that can change are noted. With constant SQL and one behaviour among the
    // arguments, `sql` stays empty and all arguments are listed.
    RowsNotes notes{.sql = hasDynamicSql ? sql : "",
                    .arguments = hasDynamicArguments ? Values(arguments) : Values()};
    return worker
        ->requestB(Messages::queryB(sql, Table::list(arguments), options.tempIds, "", options.calm,
                                    options.outOfDateNotice, threadName, traceback),
                   HxUnknown::value())
        ->closingMapB([notes](const Ref<DataBlob>& block, bool isOutOfDate) {
          // A copy, since the same notes serve each answer of this request while the flag differs.
          RowsNotes all = notes;
          all.isOutOfDate = isOutOfDate;
          return Rows(block->bytes()).with(std::move(all));
        });
  };
  // The SQL goes first, to match the parameters of `ask`.
  Values inputs{sql};
  inputs.append(arguments);
  return LkReactive::dataCallB(NodeFunction(ask), inputs);
}

}  // namespace

Behavior<Rows> HxIndexStore::answersB(const Value& sql, const Values& arguments,
                                      const LiveOptions& options) {
  AnyBehavior asked = askB(worker_, sql, arguments, options);
  // With `outOfDateNotice` the key becomes empty, so the query neither reads nor fills the cache.
  std::string cacheKey = options.outOfDateNotice ? "" : options.cacheKey;
  std::optional<Rows> cached = answers_->find(cacheKey);
  Value start = options.outOfDateNotice ? Value(Rows().with({.isOutOfDate = true}))
                : cached                ? Value(*cached)
                                        : HxUnknown::value();
  // With `trackInputs`, each unknown value becomes `start`, so a changed argument replaces the old
  // rows at once. Otherwise unknown values are dropped, and the old rows stay until the next
  // answer.
  AnyBehavior known =
      options.trackInputs
          ? asked->mapB([start](Value rows) { return HxUnknown::isUnknown(rows) ? start : rows; })
          : asked->filterB([](Value rows) { return HxUnknown::isKnown(rows); }, start);

  // An equal answer stays the same object, so that nobody is notified.
  AnyBehavior result = known->mapB(
      [cacheKey, answers = answers_, last = std::optional<Rows>()](const Rows& rows) mutable {
        // Compares the rows by content and keeps the earlier object if they are equal. The closure
        // is mutable because `last` has to survive from one answer to the next.
        if (!last || !(*last == rows)) last = rows;
        answers->put(cacheKey, *last);
        return *last;
      });
  result->addCloseTarget(asked.get());
  addCloseTarget(result.get());
  return Behavior<Rows>(result);
}

Promise<Value> HxIndexStore::encodedP(std::string_view encoder, std::string_view sql,
                                      const Values& arguments,
                                      const std::optional<Table>& tempIds) {
  return worker_->requestP(Messages::queryP(sql, Table::list(arguments), tempIds, encoder));
}

// Unlike answersB, this passes on the worker's values as they come, without cache, notes or a
// check for equal answers.
Behavior<Value> HxIndexStore::encodedB(std::string_view encoder, std::string_view sql,
                                       const Values& arguments, const std::optional<Table>& tempIds,
                                       double calm) {
  Behavior answer =
      worker_
          ->requestB(Messages::queryB(sql, Table::list(arguments), tempIds, encoder, calm,
                                      /*notice=*/false, /*threadName=*/"", /*traceback=*/""),
                     HxUnknown::value())
          ->closingMapB([](Value answer) { return answer; });
  addCloseTarget(answer.get());
  return answer;
}

// Starts with 0, so a 0 may also mean that the worker hasn't replied yet.
Behavior<int64_t> HxIndexStore::sizeOfIndexQueueB() {
  Behavior size = worker_->requestB(Messages::sizeOfIndexQueueB(), 0);
  addCloseTarget(size.get());
  return size;
}

// Retires the worker first, so that no new client is given an index that is being deleted.
Promise<void> HxIndexStore::haltAndDeleteP() {
  retire();
  return worker_->requestP(Messages::haltAndDelete())->runUntilDoneP();
}

AnyPromise HxIndexStore::DEBUG_dumpCoverageP(const std::string& folder) {
  return worker_->requestP("DEBUG_dumpCoverageP", {folder})->runUntilDoneP();
}

}  // namespace talvo
