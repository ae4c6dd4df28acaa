#pragma once

// Answers queries over the tables of an index, on the index's worker: once, after the tables have
// taken in all documents; or live, at once and again whenever the rows have changed.
//
// A query depends on each table whose name occurs anywhere in its SQL.
//
// Live queries share the worker with indexing. Each rests four times as long as its last run took,
// and while tables are behind, all of them together take half of the time at most.

#include <list>

#include "indexstore/HxIndexStoreMapServer.h"

namespace talvo {

/// A query as it came from a client.
struct IndexQuery {
  std::string sql;
  /// In their places; an absent one leaves its place empty.
  Table arguments = {};
  /// Ids for the table TEMP_ids.
  std::optional<Table> tempIds = {};
  /// Seconds between two answers to a live query, at least.
  double calm = 0.125;
  bool outOfDateNotice = false;
  // Who asked, for the diagnostic log.
  std::string threadName = {};
  Traceback traceback = {};
};

class HxIndexStoreQueryServer final : public Closeable {
 public:
  explicit HxIndexStoreQueryServer(Ref<HxIndexStoreMapServer> mapServer);

  // Both raise an Error for SQL that names no table of the index.

  Promise<Rows> queryP(IndexQuery query);
  /// The first answer is made before this returns. What fails is the answer until a later run
  /// succeeds.
  Behavior<Rows> queryB(IndexQuery query);

  /// For the diagnostic log: each live query and how often it ran; and under
  /// `nQueryBehaviorsCreated` how many there have been.
  Table queryBStats() const;
  std::string_view className() const noexcept override { return "HxIndexStoreQueryServer"; }

 private:
  struct Live {
    IndexQuery query;
    std::vector<std::string> tables;
    Weak<VariableNode> answer = {};   // whoever asked holds it
    Behavior<bool> isOutOfDate = {};  // for a notice
    std::shared_ptr<void> following = {};
    unsigned runs = 0;
    bool isStale = false;
    double restsUntil = 0;
  };

  Promise<Rows> answerP(IndexQuery query, std::vector<std::string> tables);
  std::vector<std::string> tablesIn(const char* operation, const std::string& sql) const;
  Behavior<bool> isAnyOutOfDateB(const std::vector<std::string>& tables);
  /// The answer, and with it the query, may be closed by what this brings about.
  void run(Live& live);
  Live* nextToRun();
  void schedule();
  void runNext();

  const Ref<HxIndexStoreMapServer> mapServer_;
  std::list<Live> lives_;
  unsigned created_ = 0;
  double allRestUntil_ = 0;
  bool isNextQueued_ = false;
  HxTimer::Alarm alarm_;
};

}  // namespace talvo
