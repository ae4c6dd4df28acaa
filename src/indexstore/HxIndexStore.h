#pragma once

// An index on the documents of one store, for use on any thread. It has SQL tables that are kept up
// to date with the documents, and answers queries on them.
//
//   auto index = make<HxIndexStore>(documents, "ZuCatalogIndexDefinitions");
//   Promise<Rows> album = index->queryP("SELECT docId FROM albums WHERE name == ?", {"Norway"});
//   Behavior<Rows> photos = index->queryB("SELECT docId FROM tags WHERE tag == ?", {tag});
//
// `queryP` answers once, and includes all documents that were written before. `queryB` answers at
// once, and again whenever the rows have changed, until it is closed. An argument may be a
// behaviour: the query then runs again whenever the argument changes. Rows.h describes the answers,
// and HxIndexStoreSchema.h how the tables are defined.
//
// The index has a worker thread of its own, which all clients with the same documents and
// definition share. The statement of each SQL text is prepared once and kept, so SQL texts should
// be constants.

#include "indexstore/Rows.h"
#include "runtime/workers/HxWorkerThread.h"

namespace talvo {

class HxDocStore;
class ZuDocStore;

/// The options of a live query.
struct LiveOptions {
  /// The shortest time between two answers, in seconds.
  double calm = 0.125;
  /// A list of document ids, for SQL that joins the table TEMP_ids( docId ).
  std::optional<Table> tempIds = {};
  /// The latest answer is cached for a while under this key. A later query with the same key starts
  /// with this answer. Has no effect with `outOfDateNotice`.
  std::string cacheKey = {};
  /// Each answer says whether it is out of date (Rows::notes). The first answer is there at once:
  /// it has no rows, and is out of date.
  bool outOfDateNotice = false;
  /// When an argument changes, the old answer is dropped at once. Otherwise it stays until the new
  /// answer has come.
  bool trackInputs = false;
};

class HxIndexStore final : public Closeable {
 public:
  /// `definition` is the name that HxIndexStoreImp::addDefinition gave to the index's tables.
  HxIndexStore(const Ref<HxDocStore>& documents, std::string_view definition);
  HxIndexStore(const Ref<ZuDocStore>& documents, std::string_view definition);

  // `tempIds` is described in LiveOptions.

  /// Runs a SELECT statement once, when the tables include all documents that were written before.
  Promise<Rows> queryP(std::string_view sql, const Values& arguments = {},
                       const std::optional<Table>& tempIds = {});
  /// Runs a SELECT statement now and whenever its rows have changed. Unknown until the first
  /// answer.
  Behavior<Rows> queryB(std::string_view sql, const Values& arguments = {},
                        const LiveOptions& options = {});
  Behavior<Rows> queryB(const Behavior<std::string>& sql, const Values& arguments = {},
                        const LiveOptions& options = {});

  // Queries whose rows an encoder converts to a plain value on the index's worker thread, where
  // that is cheaper. The encoder is a function of a module, named like "PhotoGrid.byYear", which
  // takes Rows.

  Promise<Value> encodedP(std::string_view encoder, std::string_view sql,
                          const Values& arguments = {}, const std::optional<Table>& tempIds = {});
  /// Unknown until the first answer. The arguments are plain values, not behaviours.
  Behavior<Value> encodedB(std::string_view encoder, std::string_view sql,
                           const Values& arguments = {}, const std::optional<Table>& tempIds = {},
                           double calm = LiveOptions().calm);

  /// The number of changes to the documents that tables in use don't contain yet.
  Behavior<int64_t> sizeOfIndexQueueB();

  /// Stops sharing the index with new clients: they get a new one, once all present clients have
  /// closed.
  void retire() { worker_->retire(); }
  /// Closes the index for all of its clients and deletes its files.
  Promise<void> haltAndDeleteP();
  /// Makes the worker write down which lines of scripts it has run (tools/coverage/DumpCoverage.h).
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
