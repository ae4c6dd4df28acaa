/*
 * Turns queries into rows through the map server, and decides when a live query runs again.
 * `queryP` waits for its tables and then runs once. `queryB` adds an entry to `liveQueries_` and
 * runs it at once; from then on a table update only marks entries as stale, and `schedule` has the
 * stale entry that is due first run by `runNext`, after an alarm or when the thread is idle.
 * `runNext` runs at most one query and then schedules again, so other work gets its turn in
 * between. Closing an answer removes its entry.
 */
#include "indexstore/HxIndexStoreQueryServer.h"

#include <algorithm>

#include "core/Contains.h"
#include "core/HxIdle.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

constexpr double kPauseFactor = 4;  // a query pauses this many times as long as it ran
constexpr double kPause = 2;        // seconds before a failed query is repeated

// Keys count from 1, and gaps get empty values: {1: "a", 3: "c"} gives "a", empty, "c", because at
// key 3 the size 1 is less than 2. This needs the numbers in ascending order.
Values valuesOf(const Table& arguments) {
  Values values;
  for (auto [key, value] : arguments) {
    while (key.isNumber() && static_cast<double>(values.size()) < key.number() - 1) values.push({});
    values.push(value);
  }
  return values;
}

/// Returns the rows that a behaviour has now; std::nullopt if it has none.
std::optional<Rows> rowsIn(const BehaviorNode* answer) {
  Value value = answer ? answer->valueNow() : Value();
  if (!Parameter<Rows>::fits(value)) return std::nullopt;
  return Parameter<Rows>::read(value);
}

}  // namespace

HxIndexStoreQueryServer::HxIndexStoreQueryServer(Ref<HxIndexStoreMapServer> mapServer)
    : mapServer_(std::move(mapServer)) {
  mapServer_->addCloseTarget(this);
  Event updates = mapServer_->tableUpdatedE()->onDataE([this](std::string_view table) {
    // `|=` keeps the mark of an earlier update. Several updates before the next run thus lead to
    // one run.
    for (Live& live : liveQueries_) live.isStale |= contains(live.tables, table);
    schedule();
  });
  addCloseTarget(updates.get());
}

std::vector<std::string> HxIndexStoreQueryServer::tablesIn(const char* operation,
                                                           const std::string& sql) const {
  std::vector<std::string> tables;
  for (auto& [name, declared] : mapServer_->schema().tables())
    if (sql.find(name) != std::string::npos) tables.push_back(name);
  if (tables.empty())
    throw Error("HxIndexStoreQueryServer:" + std::string(operation) +
                ": did not find any relevant tables in query " + sql);
  return tables;
}

// Not a coroutine itself, so the error for SQL without a known table is raised right at the call.
// `answerP` takes its arguments by value because it goes on after the caller has returned.
Promise<Rows> HxIndexStoreQueryServer::queryP(IndexQuery query) {
  auto tables = tablesIn("queryP", query.sql);
  return answerP(std::move(query), std::move(tables));
}

Promise<Rows> HxIndexStoreQueryServer::answerP(IndexQuery query, std::vector<std::string> tables) {
  auto answer = [&] {
    return mapServer_->query(query.sql, valuesOf(query.arguments), query.tempIds);
  };
  co_await mapServer_->bringTablesUpToDateP(tables);
  // C++ allows no `co_await` in a handler, so this one only lets a damaged database pass, and the
  // second attempt follows after it. An error of that attempt isn't caught here.
  try {
    co_return answer();
  } catch (const HxSQLiteError& error) {
    if (!error.isDamaged()) throw;
  }
  // The database was damaged, and its tables are being filled again.
  co_await mapServer_->bringTablesUpToDateP(tables);
  co_return answer();
}

Behavior<Rows> HxIndexStoreQueryServer::queryB(IndexQuery query) {
  // Written as a negation so that NaN is refused too.
  if (!(query.calm > 0))
    throw Error("HxQueryIndexStoreQueryServer:queryB: calm arg must be a positive number or nil");
  std::vector<std::string> tables = tablesIn("queryB", query.sql);
  created_++;
  VariableBehavior answer = LkReactive::variableB();
  addCloseTarget(answer.get());
  // The raw pointer only serves to find the entry; it is never followed.
  answer->addCloseAction([self = Weak(this), answer = answer.get()] {
    if (!self) return;
    std::erase_if(self.get()->liveQueries_,
                  [&](Live& live) { return live.answer.get() == answer; });
  });

  // A reference into a std::list stays valid while other entries come and go.
  Live& live = liveQueries_.emplace_back(
      Live{.query = std::move(query), .tables = std::move(tables), .answer = answer.get()});
  if (live.query.outOfDateNotice) {
    live.isOutOfDate = isAnyOutOfDateB(live.tables);
    answer->addCloseTarget(live.isOutOfDate.get());
    live.isOutOfDate->onDataE([answer = Weak(answer.get())](bool isOutOfDate) {
      if (auto rows = rowsIn(answer.get()))
        answer.get()->set(rows->with({.isOutOfDate = isOutOfDate}));
    });
  }
  run(live);
  live.following = mapServer_->follow(live.tables);
  // Needed if the first run has failed: the entry is still stale and has to be repeated.
  schedule();
  return Behavior<Rows>(answer);
}

Behavior<bool> HxIndexStoreQueryServer::isAnyOutOfDateB(const std::vector<std::string>& tables) {
  Values states;
  for (const std::string& table : tables) states.push(mapServer_->isTableUpToDateB(table));
  return Behavior<bool>(LkReactive::callB(
      [](Args areUpToDate) { return std::ranges::count(areUpToDate, Value(false)) > 0; }, states));
}

// Holds the answer itself, since closing it during the query erases `live`. After the query,
// `live` may be used only once the answer is known to be open.
void HxIndexStoreQueryServer::run(Live& live) {
  VariableBehavior answer(live.answer.get());
  if (!answer) return;
  std::optional<Rows> rows;
  std::string fault;
  double start = HxTimer::now();
  try {
    rows = mapServer_->query(live.query.sql, valuesOf(live.query.arguments), live.query.tempIds);
  } catch (const Error& error) {
    fault = error.message();
  }
  // If the index is found damaged, the answers turn out of date at once, which may close this one.
  if (answer->hasBeenOrWillBeClosed()) return;
  double end = HxTimer::now();
  double pause = rows ? live.runs > 0 ? kPauseFactor * (end - start) : 0 : kPause;
  // With a calm of 0.125, a start at 10 and an end at 10.05, the first run pauses until 10.125, a
  // later one until 10.25, and a failed one until 12.05.
  live.pausedUntil = std::max(start + live.query.calm, end + pause);
  live.isStale = !rows;
  live.runs++;
  if (!rows) return answer->setError(fault);
  auto last = rowsIn(answer.get());
  // Same rows as last time, so nobody is notified.
  if (last && last->digest() == rows->digest()) return;
  if (live.isOutOfDate) rows = rows->with({.isOutOfDate = live.isOutOfDate->valueNow() == true});
  // Comes last because a receiver may close the query, which erases `live`.
  answer->set(*rows);
}

HxIndexStoreQueryServer::Live* HxIndexStoreQueryServer::nextToRun() {
  Live* next = nullptr;
  for (Live& live : liveQueries_)
    if (live.isStale && (!next || live.pausedUntil < next->pausedUntil)) next = &live;
  return next;
}

void HxIndexStoreQueryServer::schedule() {
  Live* next = nextToRun();
  // A queued `runNext` looks for the next query itself and calls this again afterwards.
  if (!next || isNextQueued_) return;
  double delay = next->pausedUntil - HxTimer::now();
  if (delay > 0) {
    alarm_ = HxTimer::alarmAfter(delay, [this] { runNext(); });
    return;
  }
  // Let other requests run first.
  isNextQueued_ = true;
  HxIdle::doLater([self = Weak(this)] {
    if (!self) return;
    // Cleared first; otherwise the `schedule` in `runNext` would return early and the remaining
    // stale queries would wait.
    self.get()->isNextQueued_ = false;
    self.get()->runNext();
  });
}

void HxIndexStoreQueryServer::runNext() {
  Live* next = nextToRun();
  // Looks again, because the query this was planned for may have been closed meanwhile.
  if (next && next->pausedUntil <= HxTimer::now()) run(*next);
  schedule();
}

Table HxIndexStoreQueryServer::queryBStats() const {
  std::vector<const Live*> bySql;
  for (const Live& live : liveQueries_) bySql.push_back(&live);
  std::ranges::stable_sort(bySql, {}, [](const Live* live) { return live->query.sql; });
  Table result{{"nQueryBehaviorsCreated", created_}};
  for (const Live* live : bySql) {
    const IndexQuery& query = live->query;
    Table tables;
    for (const std::string& table : live->tables) tables.append(table);
    Table entry{{"sql", query.sql}, {"relevantTables", tables}, {"nUpdatesSent", live->runs}};
    if (query.calm != IndexQuery().calm) entry.set("calm", query.calm);
    if (!query.threadName.empty()) entry.set("threadName", query.threadName);
    if (!query.arguments.empty()) entry.set("args", query.arguments);
    if (query.traceback) {
      Table lines;
      std::vector<std::string> texts =
          LkStringUtils::split(query.traceback.toText({"HxIndexStore"}), "\n");
      for (size_t i = 1; i < texts.size(); i++) lines.append(texts[i]);
      entry.set("traceback", lines);
    }
    result.append(entry);
  }
  return result;
}

}  // namespace talvo
