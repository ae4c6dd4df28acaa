#include "indexstore/HxIndexStoreMapServer.h"

#include <algorithm>

#include "core/HxIdle.h"
#include "core/HxUnknown.h"
#include "core/Universe.h"

namespace talvo {

namespace {

constexpr double kPause = 2;  // seconds until what failed is tried again for those who follow

/// A table that is at most so many changes behind doesn't wait for others.
constexpr int64_t kNear = 1000;

// A large transaction costs less for each document, but queries have to wait for it.
constexpr double kTransactionSeconds = 0.2;
constexpr double kFewestInTransaction = 50;
constexpr double kMostInTransaction = 5000;

double now() { return Universe::current().process().clock().monotonic(); }

}  // namespace

HxIndexStoreMapServer::HxIndexStoreMapServer(Ref<IndexSource> documents,
                                             Ref<IndexDatabase> database)
    : log_(LkLogging::log("HxIndexStoreMapServer")),
      documents_(std::move(documents)),
      database_(std::move(database)) {
  log_.info("Spinning up map server for index store %s", documents_->toText());
  for (auto& [name, declared] : schema().tables()) {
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

// Those who need tables.

Promise<void> HxIndexStoreMapServer::bringTablesUpToDateP(const TableNames& names) {
  auto tables = find("bringTableUpToDateP", names);
  auto [promise, resolver] = LkPromises::promiseP(/*obeysStop=*/true);
  documents_->nextChangeCounterP()
      ->whenResolvedDo([this, tables, resolver](const Outcome& next) {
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

void HxIndexStoreMapServer::onClose() { refuseAll("The index has been closed"); }

void HxIndexStoreMapServer::refuseAll(const std::string& why) {
  for (const Waiter& waiter : std::exchange(waiters_, {}))
    waiter.resolver->resolve(Outcome::error(why));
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
    if (isReady_) resume();  // after a failure there is a pause
  });
}

std::optional<Outcome> HxIndexStoreMapServer::Waiter::result() const {
  for (const Indexed* table : tables)
    if (!table->indexer.fault().empty()) return Outcome::error(table->indexer.fault());
  for (const Indexed* table : tables)
    if (!table->isCurrentAt(target)) return std::nullopt;
  return Outcome::data(true);
}

void HxIndexStoreMapServer::tell() {
  if (!isReady_) return;
  for (auto& [name, table] : tables_)
    if (next_ > 0) table.isUpToDate->set(table.indexer.fault().empty() && table.isCurrentAt(next_));
  // Whoever is told may ask for more.
  std::vector<std::pair<Ref<LkPromiseResolver>, Outcome>> results;
  std::erase_if(waiters_, [&](const Waiter& waiter) {
    std::optional<Outcome> result = waiter.result();
    if (result) results.emplace_back(waiter.resolver, *result);
    return result.has_value();
  });
  for (auto& [resolver, result] : results) resolver->resolve(result);
}

void HxIndexStoreMapServer::showQueueSize() {
  int64_t from = 0;
  int64_t thru = 0;
  for (auto& [name, table] : tables_) {
    if (!table.indexer.fault().empty() || table.isCurrentAt(table.target)) continue;
    from = thru == 0 ? table.indexer.position() : std::min(from, table.indexer.position());
    thru = std::max(thru, table.target);
  }
  queueSize_->set(thru - from);
}

// From documents to tables.

void HxIndexStoreMapServer::resume() {
  if (hasBeenOrWillBeClosed() || awaited_.get()) return;
  if (isReady_) return attempt([this] { askForPage(); });
  if (counter_->isErrorNow() || counter_->isDone()) followCounter();
  prepare();
}

void HxIndexStoreMapServer::prepare() {
  database_->readyP()
      ->whenResolvedDo([this](const Outcome& emptied) {
        if (database_->wasDamaged()) return startOver();
        if (!emptied.isData()) return fail(emptied.message());
        attempt([&] { begin(emptied[0].table()); });
      })
      ->attachTo(this, awaited_);
}

void HxIndexStoreMapServer::begin(const Table& emptied) {
  TableNames updated;
  for (const Value& name : emptied.items()) updated.push_back(name.toText());
  for (auto& [name, status] : database_->statusOfTables()) {
    TableIndexer& indexer = tables_.at(name).indexer;
    // What seemed to have failed may have been written after all.
    if (indexer.position() != 0 && indexer.position() != status.position) updated.push_back(name);
    indexer.beginAt(status.position, status.filledThru);
  }
  isReady_ = true;
  for (const std::string& name : updated) tableUpdatedE_->post(name);
  makeIndexes();
  tell();
  askForPage();
}

void HxIndexStoreMapServer::askForPage() {
  if (!isReady_ || awaited_.get()) return;
  for (auto& [name, table] : tables_) {
    // Making the indexes of many rows at once is much faster than keeping them current.
    bool isEmpty = table.indexer.nextToTake() <= 1 && table.indexer.isComplete();
    if (!isEmpty || !table.needsDocuments() || table.target <= kNear) continue;
    database_->use(
        [&](LkDatabase& database) { schema().dropIndexes(database, name, table.target); });
    table.indexer.fillWithoutIndexes(table.target);
  }
  showQueueSize();
  Indexed* table = nextToServe();
  if (!table) return;
  int64_t from = table->indexer.nextToTake();
  log_.debug("table %s needs update from %s through %s", table->indexer.name(), from,
             table->target);
  documents_->changedDocsP(from)
      ->whenResolvedDo([this, from](const Outcome& page) {
        if (page.isData()) return attempt([&] { takePage(from, page[0].table()); });
        log_.error(":changedDocsP failed with message %s", page.message());
        fail(page.message());
      })
      ->attachTo(this, awaited_);
}

/// Tables that are nearly current and those that are far behind take turns, so that the grid goes
/// on while a new table is being filled.
HxIndexStoreMapServer::Indexed* HxIndexStoreMapServer::nextToServe() {
  Indexed* near = nullptr;
  Indexed* farthest = nullptr;
  for (auto& [name, table] : tables_) {
    if (!table.needsDocuments()) continue;
    int64_t next = table.indexer.nextToTake();
    bool isNear = table.target - next <= kNear;
    if (isNear && (!near || next < near->indexer.nextToTake())) near = &table;
    if (!farthest || next < farthest->indexer.nextToTake()) farthest = &table;
  }
  servedNear_ = near && !servedNear_;
  return servedNear_ ? near : farthest;
}

void HxIndexStoreMapServer::takePage(int64_t from, const Table& page) {
  log_.debug("received a bunch of changed docs: now what? (n = %d)", page.length());
  auto end = static_cast<int64_t>(page["continueFrom"].number());
  for (auto& [name, table] : tables_) {
    int64_t next = table.indexer.nextToTake();
    if (table.needsDocuments() && from <= next && next < end) table.indexer.take(page, end);
  }
  documentsWaiting_ += page.length();
  askForPage();  // the store reads the next one while this thread writes
  bool isWriteDue = std::ranges::any_of(tables_, [this](const auto& entry) {
    const Indexed& table = entry.second;
    return table.indexer.isWaiting() &&
           (documentsWaiting_ >= inTransaction_ || !table.needsDocuments());
  });
  if (isWriteDue) write();
  tell();
}

void HxIndexStoreMapServer::write() {
  TableNames updated;
  double start = now();
  database_->use([&](LkDatabase& database) {
    database.withTransactionDo([&] {
      for (auto& [name, table] : tables_)
        if (table.indexer.isWaiting() &&
            table.indexer.write(database) == TableIndexer::Change::rows)
          updated.push_back(name);
    });
  });
  double perDocument = (now() - start) / (static_cast<double>(documentsWaiting_) + 1);
  inTransaction_ = static_cast<size_t>(std::clamp(kTransactionSeconds / (perDocument + 1e-9),
                                                  kFewestInTransaction, kMostInTransaction));
  documentsWaiting_ = 0;
  for (auto& [name, table] : tables_) table.indexer.committed();
  database_->noteNews();
  showQueueSize();
  for (const std::string& name : updated) tableUpdatedE_->post(name);
  makeIndexes();
}

void HxIndexStoreMapServer::makeIndexes() {
  auto lacksIndexes = [](auto& entry) { return entry.second.indexer.lacksOnlyIndexes(); };
  if (isMakingIndexes_ || std::ranges::none_of(tables_, lacksIndexes)) return;
  isMakingIndexes_ = true;
  HxIdle::doLater([self = Weak(this), lacksIndexes] {
    if (!self || self.get()->hasBeenOrWillBeClosed()) return;
    HxIndexStoreMapServer& server = *self.get();
    server.isMakingIndexes_ = false;
    auto found = std::ranges::find_if(server.tables_, lacksIndexes);
    if (!server.isReady_ || found == server.tables_.end()) return;
    server.attempt([&] { server.makeIndex(found->second.indexer); });
  });
}

void HxIndexStoreMapServer::makeIndex(TableIndexer& indexer) {
  bool wasMissing = database_->use(
      [&](LkDatabase& database) { return schema().makeIndex(database, indexer.name()); });
  if (!wasMissing) {
    indexer.complete();
    tell();
    askForPage();
  }
  makeIndexes();
}

// Failures.

void HxIndexStoreMapServer::attempt(const std::function<void()>& work) {
  try {
    work();
  } catch (const Error& error) {
    if (database_->wasDamaged()) return startOver();
    fail(error.message());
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
  refuseAll(message);
  if (!isFollowed) return;
  pause_ = HxTimer::Alarm(HxTimer::dueTick(kPause), [this](HxTimer::End end) {
    if (end == HxTimer::End::due) resume();
  });
}

/// To what the database holds, which will be read anew.
void HxIndexStoreMapServer::goBack() {
  isReady_ = false;
  awaited_.clear();
  documentsWaiting_ = 0;
  for (auto& [name, table] : tables_) table.indexer.forgetWaiting();
}

// The rest.

Rows HxIndexStoreMapServer::query(std::string_view sql, Args arguments,
                                  const std::optional<Table>& tempIds) {
  try {
    return database_->query(sql, arguments, tempIds);
  } catch (const Error&) {
    if (database_->wasDamaged()) startOver();
    throw;
  }
}

Table HxIndexStoreMapServer::indexUpdatePerformanceStats() const {
  std::vector<const TableIndexer*> dearestFirst;
  for (auto& [name, table] : tables_)
    if (table.indexer.stats().count > 0) dearestFirst.push_back(&table.indexer);
  std::ranges::stable_sort(dearestFirst, std::greater(),
                           [](auto* indexer) { return indexer->stats().total; });
  Table result{{"docChangeCounterB", next_}};
  for (const TableIndexer* table : dearestFirst) {
    const TableIndexer::Stats& stats = table->stats();
    Value position = table->position();
    result.append(
        Table{{"tableName", table->name()},
              {"count", stats.count},
              {"min", stats.min},
              {"max", stats.max},
              {"total", stats.total},
              {"niceToHaveUpdatesIgnored", stats.niceToHaveUpdatesIgnored},
              {"tableNeedsUpdateFrom", table->fault().empty() ? position : table->fault()}});
  }
  return result;
}

}  // namespace talvo
