#include "indexstore/HxIndexStoreMapServer.h"

#include <algorithm>

#include "core/HxIdle.h"
#include "core/HxUnknown.h"
#include "core/Universe.h"

namespace talvo {

namespace {

constexpr double kPause = 2;  // seconds until those who follow a table have it tried again

// Documents, by their change counters. What is at most so far behind doesn't wait for a table that
// is filled from the beginning; an empty table that is farther behind is filled without indexes;
// and so many are written in one transaction, while queries wait.
constexpr int64_t kNear = 1000;
constexpr size_t kMostInTransaction = 1000;

double now() { return Universe::current().process().clock().monotonic(); }

}  // namespace

HxIndexStoreMapServer::HxIndexStoreMapServer(Ref<IndexSource> documents,
                                             Ref<IndexDatabase> database)
    : log_(LkLogging::log("HxIndexStoreMapServer")),
      documents_(std::move(documents)),
      database_(std::move(database)) {
  log_.info("Spinning up map server for index store %s", documents_->toText());
  for (auto& [name, declared] : database_->schema().tables()) {
    Indexed& table = tables_.try_emplace(name, name, declared).first->second;
    table.isUpToDate->set(HxUnknown::value());
    addCloseTarget(table.isUpToDate.get());
  }
  addCloseTarget(tableUpdatedE_.get());
  addCloseTarget(queueSize_.get());
  followCounter();
  resume();
}

std::vector<HxIndexStoreMapServer::Indexed*> HxIndexStoreMapServer::find(const char* operation,
                                                                         const TableNames& names) {
  std::vector<Indexed*> found;
  for (const std::string& name : names) {
    auto table = tables_.find(name);
    if (table == tables_.end())
      throw Error("HxIndexStoreMapServer:" + std::string(operation) + ": no such table " + name);
    found.push_back(&table->second);
  }
  return found;
}

// What others ask for.

Promise<void> HxIndexStoreMapServer::bringTablesUpToDateP(const TableNames& names) {
  auto tables = find("bringTableUpToDateP", names);
  auto [promise, resolver] = LkPromises::promiseP(/*obeysStop=*/true);
  documents_->nextChangeCounterP()
      ->whenResolvedDo([this, tables, resolver = resolver](const Outcome& next) {
        if (!next.isData()) return resolver->resolve(next);
        auto target = static_cast<int64_t>(next[0].number());
        for (Indexed* table : tables) table->target = std::max(table->target, target);
        waiters_.push_back({tables, target, resolver});
        tell();
        resume();
      })
      ->attachTo(this);
  return Promise<void>(promise);
}

std::shared_ptr<void> HxIndexStoreMapServer::follow(const TableNames& names) {
  auto tables = find("follow", names);
  for (Indexed* table : tables) {
    table->followers++;
    table->target = std::max(table->target, next_);
  }
  resume();
  return {nullptr, [self = Weak(this), tables](void*) {
            if (!self) return;
            for (Indexed* table : tables) table->followers--;
          }};
}

Behavior<bool> HxIndexStoreMapServer::isTableUpToDateB(const std::string& table) {
  return Behavior<bool>(AnyBehavior(find("isTableUpToDateB", {table})[0]->isUpToDate->relayB()));
}

void HxIndexStoreMapServer::followCounter() {
  counter_ = documents_->nextChangeCounterB();
  addCloseTarget(counter_.get());
  counter_->onDataB([this](int64_t next) {
    next_ = next;
    for (auto& [name, table] : tables_)
      if (table.followers > 0) table.target = std::max(table.target, next);
    tell();
    resume();
  });
}

// Going on, and failing.

void HxIndexStoreMapServer::resume() {
  if (hasBeenOrWillBeClosed() || state_ == State::preparing) return;
  if (state_ == State::ready) return attempt([this] { askForPage(); });
  state_ = State::preparing;
  database_->readyP()
      ->whenResolvedDo([this](const Outcome& emptied) {
        if (database_->wasDamaged()) return startOver();
        if (!emptied.isData()) return fail(emptied.message());
        attempt([&] { begin(emptied[0].table()); });
      })
      ->attachTo(this);
}

void HxIndexStoreMapServer::begin(const Table& emptied) {
  database_->use([this](LkDatabase& database) {
    auto filledThru = database_->schema().filledThru(database);
    Table rows =
        database.gatherArrayOfArray("SELECT indexTableName, needsUpdateFrom FROM indexStatus");
    for (const Value& row : rows.items()) {
      std::string name = row.table()[1].toText();
      auto table = tables_.find(name);
      if (table == tables_.end()) continue;
      table->second.position = static_cast<int64_t>(row.table()[2].number());
      table->second.mapped = table->second.position;
      table->second.filledThru.reset();
      if (filledThru.contains(name)) table->second.filledThru = filledThru[name];
    }
  });
  state_ = State::ready;
  for (const Value& name : emptied.items()) tableUpdatedE_->post(name);
  makeIndexes();
  tell();
  askForPage();
}

void HxIndexStoreMapServer::attempt(const std::function<void()>& work) {
  try {
    work();
  } catch (const Error& error) {
    if (database_->wasDamaged()) return startOver();
    fail(error.message());
  }
}

Rows HxIndexStoreMapServer::query(std::string_view sql, Args arguments,
                                  const std::optional<Table>& tempIds) {
  try {
    return database_->query(sql, arguments, tempIds);
  } catch (const Error&) {
    if (database_->wasDamaged()) startOver();
    throw;
  }
}

void HxIndexStoreMapServer::startOver() {
  goBack();
  resume();
}

void HxIndexStoreMapServer::fail(const std::string& message) {
  goBack();
  bool isFollowed = false;
  for (auto& [name, table] : tables_) {
    table.target = table.followers > 0 ? next_ : 0;
    isFollowed |= table.followers > 0;
  }
  for (Waiter& waiter : std::exchange(waiters_, {}))
    waiter.resolver->resolve(Outcome::error(message));
  if (!isFollowed) return;
  pause_ = HxTimer::Alarm(HxTimer::dueTick(kPause), [this](HxTimer::End end) {
    if (end == HxTimer::End::canceled) return;
    if (counter_->isErrorNow() || counter_->isDone()) followCounter();
    resume();
  });
}

/// To what the database holds. It may have lost more than what was just tried, so that is read
/// anew.
void HxIndexStoreMapServer::goBack() {
  state_ = State::unprepared;
  page_.clear();
  isAsking_ = false;
  documentsWaiting_ = 0;
  for (auto& [name, table] : tables_) {
    table.indexer.forgetWaiting();
    table.mapped = table.position;
  }
}

void HxIndexStoreMapServer::tell() {
  if (state_ != State::ready) return;
  if (next_ > 0)
    for (auto& [name, table] : tables_)
      table.isUpToDate->set(table.fault.empty() && table.isAt(next_));
  // Whoever is told may ask for more.
  std::vector<std::pair<Ref<LkPromiseResolver>, Outcome>> results;
  std::erase_if(waiters_, [&](const Waiter& waiter) {
    bool areThere = true;
    for (Indexed* table : waiter.tables) {
      if (!table->fault.empty()) {
        results.emplace_back(waiter.resolver, Outcome::error(table->fault));
        return true;
      }
      areThere &= table->isAt(waiter.target);
    }
    if (areThere) results.emplace_back(waiter.resolver, Outcome::data(true));
    return areThere;
  });
  for (auto& [resolver, outcome] : results) resolver->resolve(outcome);
}

// Documents on their way into tables.

void HxIndexStoreMapServer::askForPage() {
  if (state_ != State::ready || isAsking_) return;
  Indexed* table = nextToServe();
  showQueueSize();
  if (!table) return;
  isAsking_ = true;
  documents_->changedDocsP(table->mapped)
      ->whenResolvedDo([this, from = table->mapped](const Outcome& page) {
        isAsking_ = false;
        if (page.isData()) return attempt([&] { takePage(from, page[0].table()); });
        log_.error(":changedDocsP failed with message %s", page.message());
        fail(page.message());
      })
      ->attachTo(this, page_);
}

HxIndexStoreMapServer::Indexed* HxIndexStoreMapServer::nextToServe() {
  Indexed* farthest = nullptr;
  Indexed* near = nullptr;
  for (auto& [name, table] : tables_) {
    if (!table.needsDocuments()) continue;
    int64_t distance = table.target - table.mapped;
    if (table.mapped <= 1 && !table.filledThru && distance > kNear) fillWithoutIndexes(table);
    if (!farthest || table.mapped < farthest->mapped) farthest = &table;
    if (distance <= kNear && (!near || table.mapped < near->mapped)) near = &table;
  }
  // They take turns.
  servedNear_ = near && !servedNear_;
  return servedNear_ ? near : farthest;
}

void HxIndexStoreMapServer::fillWithoutIndexes(Indexed& table) {
  database_->use([&](LkDatabase& database) {
    database_->schema().dropIndexes(database, table.name, table.target);
  });
  table.filledThru = table.target;
}

void HxIndexStoreMapServer::takePage(int64_t from, const Table& page) {
  auto next = static_cast<int64_t>(page["continueFrom"].number());
  std::vector<std::pair<Indexed*, int64_t>> takers;
  for (auto& [name, table] : tables_) {
    if (!table.needsDocuments() || table.mapped < from || table.mapped >= next) continue;
    takers.emplace_back(&table, table.mapped);
    table.mapped = table.filledThru ? std::min(next, *table.filledThru) : next;
  }
  documentsWaiting_ += page.length();
  askForPage();  // the store reads the next one meanwhile
  for (auto [table, first] : takers) map(*table, first, page);

  bool isWriteDue = documentsWaiting_ >= kMostInTransaction || !isAsking_;
  for (auto& [name, table] : tables_)
    isWriteDue |= table.mapped > table.position && !table.needsDocuments();
  if (isWriteDue) write();
}

void HxIndexStoreMapServer::map(Indexed& table, int64_t from, const Table& page) {
  double start = now();
  try {
    for (const Value& item : page.items()) {
      Table document = item.table();
      auto number = static_cast<int64_t>(document["_changeCounter"].number());
      if (number >= from && number < table.mapped) table.indexer.map(document);
    }
    table.stats.seconds += now() - start;
  } catch (...) {
    table.fault = currentErrorMessage();
    table.indexer.forgetWaiting();
    table.mapped = table.position;
    table.stats.add(now() - start);
  }
}

void HxIndexStoreMapServer::write() {
  TableNames updated;
  database_->use([&](LkDatabase& database) {
    database.withTransactionDo([&] {
      for (auto& [name, table] : tables_) {
        if (table.mapped == table.position) continue;
        double start = now();
        auto change = table.indexer.write(database, table.filledThru.has_value());
        database.exec("UPDATE indexStatus SET needsUpdateFrom = ? WHERE indexTableName = ?",
                      table.mapped, name);
        table.stats.add(now() - start);
        if (change == TableIndexer::Change::rows) updated.push_back(name);
        if (change == TableIndexer::Change::niceToHave) table.stats.niceToHaveUpdatesIgnored++;
      }
    });
  });
  documentsWaiting_ = 0;
  for (auto& [name, table] : tables_) {
    table.indexer.forgetWaiting();
    table.position = table.mapped;
  }
  showQueueSize();
  for (const std::string& name : updated) tableUpdatedE_->post(name);
  makeIndexes();
  tell();
}

void HxIndexStoreMapServer::showQueueSize() {
  int64_t from = 0;
  int64_t thru = 0;
  for (auto& [name, table] : tables_) {
    if (!table.fault.empty() || table.isAt(table.target)) continue;
    from = thru == 0 ? table.position : std::min(from, table.position);
    thru = std::max(thru, table.target);
  }
  queueSize_->set(thru - from);
}

void HxIndexStoreMapServer::makeIndexes() {
  bool isNeeded = std::ranges::any_of(tables_, [](auto& entry) { return entry.second.isFilled(); });
  if (!isNeeded || std::exchange(isMakingIndexes_, true)) return;
  HxIdle::doLater([self = Weak(this)] {
    if (!self || self.get()->hasBeenOrWillBeClosed()) return;
    self.get()->isMakingIndexes_ = false;
    self.get()->attempt([&] { self.get()->makeIndex(); });
  });
}

void HxIndexStoreMapServer::makeIndex() {
  if (state_ != State::ready) return;
  auto found = std::ranges::find_if(tables_, [](auto& entry) { return entry.second.isFilled(); });
  if (found == tables_.end()) return;
  Indexed& table = found->second;
  bool wasMissing = database_->use(
      [&](LkDatabase& database) { return database_->schema().makeIndex(database, table.name); });
  if (!wasMissing) {
    table.filledThru.reset();
    tell();
    askForPage();
  }
  makeIndexes();
}

void HxIndexStoreMapServer::Stats::add(double further) {
  seconds += further;
  min = count == 0 ? seconds : std::min(min, seconds);
  max = std::max(max, seconds);
  total += seconds;
  count++;
  seconds = 0;
}

Table HxIndexStoreMapServer::indexUpdatePerformanceStats() const {
  std::vector<const Indexed*> dearestFirst;
  for (auto& [name, table] : tables_)
    if (table.stats.count > 0) dearestFirst.push_back(&table);
  std::ranges::stable_sort(dearestFirst, std::greater(),
                           [](const Indexed* table) { return table->stats.total; });
  Table result{{"docChangeCounterB", next_}};
  for (const Indexed* table : dearestFirst) {
    const Stats& stats = table->stats;
    result.append(Table{{"tableName", table->name},
                        {"count", stats.count},
                        {"min", stats.min},
                        {"max", stats.max},
                        {"total", stats.total},
                        {"niceToHaveUpdatesIgnored", stats.niceToHaveUpdatesIgnored},
                        {"tableNeedsUpdateFrom",
                         table->fault.empty() ? Value(table->position) : Value(table->fault)}});
  }
  return result;
}

}  // namespace talvo
