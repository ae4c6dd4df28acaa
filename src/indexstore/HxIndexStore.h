#pragma once

// An index over the documents of one store, for any thread: tables that are always current, and
// SQL to ask them.
//
//   auto index = make<HxIndexStore>(documents, "ZuCatalogIndexDefinitions");
//   Promise<Rows> album = index->queryP("SELECT docId FROM albums WHERE name == ?", {"Norway"});
//   Behavior<Rows> photos = index->queryB("SELECT docId FROM tags WHERE tag == ?", {tag});
//
// `queryP` answers once, with all documents that were written before. `queryB` answers at once and
// again whenever the rows have changed, as long as it is open. An argument may be a behaviour: the
// query then follows it. Rows.h says how to read an answer; HxIndexStoreSchema.h, how the tables
// come about.
//
// The index has a worker of its own, which all clients with the same documents and definition
// share. SQL texts are prepared once and kept, so they should be fixed.

#include "indexstore/Rows.h"
#include "runtime/workers/HxWorkerThread.h"

namespace talvo {

class HxDocStore;
class ZuDocStore;

/// What a live query may be told.
struct LiveOptions {
  /// Seconds between two answers, at least.
  double calm = 0.125;
  /// Ids of documents, as a list, for SQL that joins the table TEMP_ids( docId ).
  std::optional<Table> tempIds = {};
  /// A later query of this key starts with the latest answer, which is kept for a while.
  std::string cacheKey = {};
  /// Answers tell whether they are out of date (Rows::notes), and the first one is there at once:
  /// no rows, out of date.
  bool outOfDateNotice = false;
  /// When an argument has changed, the old answer doesn't stay until the new one has come.
  bool trackInputs = false;
};

class HxIndexStore final : public Closeable {
 public:
  HxIndexStore(const Ref<HxDocStore>& documents, std::string_view definition);
  HxIndexStore(const Ref<ZuDocStore>& documents, std::string_view definition);

  Promise<Rows> queryP(std::string_view sql, const Values& arguments = {},
                       const std::optional<Table>& tempIds = {});
  /// Unknown until the first answer.
  Behavior<Rows> queryB(std::string_view sql, const Values& arguments = {},
                        const LiveOptions& options = {});
  Behavior<Rows> queryB(const Behavior<std::string>& sql, const Values& arguments = {},
                        const LiveOptions& options = {});

  // What an encoder makes of the rows, for answers that are cheaper to make where they are read. It
  // is a function of a module on the index's worker, named like "PhotoGrid.byYear", which takes
  // Rows and gives a plain value.

  Promise<Value> encodedP(std::string_view encoder, std::string_view sql,
                          const Values& arguments = {}, const std::optional<Table>& tempIds = {});
  /// Unknown until the first answer. Arguments are plain values.
  Behavior<Value> encodedB(std::string_view encoder, std::string_view sql,
                           const Values& arguments = {}, const std::optional<Table>& tempIds = {},
                           double calm = LiveOptions().calm);

  /// By how many changes the tables that somebody needs are behind.
  Behavior<int64_t> sizeOfIndexQueueB();

  /// Who opens the index from now on gets a new one, once all clients that it has have closed.
  void retire() { worker_->retire(); }
  /// Closes the index for all of its clients and deletes its files.
  Promise<void> haltAndDeleteP();
  /// Has the worker write which lines of scripts it has run (tools/coverage/DumpCoverage.h).
  AnyPromise DEBUG_dumpCoverageP(const std::string& folder);

  std::string_view className() const noexcept override { return "HxIndexStore"; }

 private:
  struct Answers;
  HxIndexStore(std::string_view definition, const std::string& docStoreId);
  Behavior<Rows> answersB(const Value& sql, const Values& arguments, const LiveOptions& options);

  const Ref<HxWorkerThread> worker_;
  const std::shared_ptr<Answers> answers_;
};

}  // namespace talvo
