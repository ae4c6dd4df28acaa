#pragma once

// Answers queries on the tables of an index, on the index's worker thread. A single query is
// answered once the tables include all documents. A live query is answered at once, and again
// whenever the rows have changed.
//
// A query depends on each table whose name occurs anywhere in its SQL.
//
// Live queries share the thread with the updates of the tables. After each run a live query pauses
// for four times as long as the run took.

#include <list>

#include "indexstore/HxIndexStoreMapServer.h"

namespace talvo {

/// A query as a client has sent it.
struct IndexQuery {
  std::string sql;
  /// The arguments by position. A missing one is NULL.
  Table arguments = {};
  /// Document ids to load into the table TEMP_ids.
  std::optional<Table> tempIds = {};
  /// The shortest time between two answers to a live query, in seconds.
  double calm = 0.125;
  /// Whether the answers to a live query say if they are out of date.
  bool outOfDateNotice = false;
  // Who asked, for the diagnostic log.
  std::string threadName = {};
  Traceback traceback = {};
};

class HxIndexStoreQueryServer final : public Closeable {
 public:
  explicit HxIndexStoreQueryServer(Ref<HxIndexStoreMapServer> mapServer);

  // Both raise an Error for SQL that names no table of the index.

  /// Answers once, when the tables include all documents that are in the store now.
  Promise<Rows> queryP(IndexQuery query);
  /// Answers now and whenever the rows have changed. The first answer is there when this returns.
  /// After a failure the behaviour is in error until a later run succeeds.
  Behavior<Rows> queryB(IndexQuery query);

  /// For the diagnostic log: each open live query and how often it ran. `nQueryBehaviorsCreated` is
  /// the number of live queries so far.
  Table queryBStats() const;
  std::string_view className() const noexcept override { return "HxIndexStoreQueryServer"; }

 private:
  /// A live query that is open.
  struct Live {
    IndexQuery query;
    std::vector<std::string> tables;
    Weak<VariableNode> answer = {};   // owned by the caller
    Behavior<bool> isOutOfDate = {};  // for `outOfDateNotice`
    std::shared_ptr<void> following = {};
    unsigned runs = 0;
    bool isStale = false;
    double pausedUntil = 0;
  };

  Promise<Rows> answerP(IndexQuery query, std::vector<std::string> tables);
  std::vector<std::string> tablesIn(const char* operation, const std::string& sql) const;
  Behavior<bool> isAnyOutOfDateB(const std::vector<std::string>& tables);
  /// Runs the query and updates its answer. Somebody who gets the answer may then close the query.
  void run(Live& live);
  Live* nextToRun();
  void schedule();
  void runNext();

  const Ref<HxIndexStoreMapServer> mapServer_;
  std::list<Live> liveQueries_;
  unsigned created_ = 0;
  bool isNextQueued_ = false;
  HxTimer::Alarm alarm_;
};

}  // namespace talvo
