/*
 * Drives the updates of an index as a chain of asynchronous steps on one thread. resume starts the
 * chain: prepare and begin run until isReady_ is set, then requestPage and processPage alternate
 * until no table needs more documents. awaited_ holds the one outstanding request and keeps a
 * second chain from starting. The change counter and callers raise how far tables are needed, and
 * notifyWaiters settles the callers whose tables have got there. Errors in these steps lead
 * through discardProgress back to the unready state.
 */
#include "indexstore/HxIndexStoreMapServer.h"

#include <algorithm>

#include "core/HxIdle.h"

namespace talvo {

namespace {

constexpr double kPause = 2;  // seconds before a failed update of followed tables is repeated

}  // namespace

// writer_ is built from the member database_, since the parameter has been moved from by then.
// database_ must therefore stay declared before writer_.
HxIndexStoreMapServer::HxIndexStoreMapServer(Ref<IndexSource> documents,
                                             Ref<IndexDatabase> database)
    : log_(LkLogging::log("HxIndexStoreMapServer")),
      documents_(std::move(documents)),
      database_(std::move(database)),
      writer_(database_) {
  log_.info("Spinning up map server for index store %s", documents_->toText());
  for (auto& [name, table] : writer_.tables()) {
    // Waiters and followers keep pointers to these entries. They stay valid because a std::map
    // doesn't move its elements, and no entry is erased later.
    const Needed& needed = tables_.try_emplace(name, table).first->second;
    addCloseTarget(needed.isUpToDate.get());
  }
  addCloseTarget(tableUpdatedE_.get());
  addCloseTarget(queueSize_.get());
  // Must come before resume, which looks at counter_ while the server isn't ready.
  followCounter();
  resume();
}

std::vector<HxIndexStoreMapServer::Needed*> HxIndexStoreMapServer::find(const char* operation,
                                                                        const TableNames& names) {
  std::vector<Needed*> found;
  for (const std::string& name : names) {
    auto table = tables_.find(name);
    if (table == tables_.end())
      throw Error("HxIndexStoreMapServer:" + std::string(operation) + ": no such table " + name);
    found.push_back(&table->second);
  }
  return found;
}

// Callers who need tables.

Promise<void> HxIndexStoreMapServer::bringTablesUpToDateP(const TableNames& names) {
  auto tables = find("bringTableUpToDateP", names);
  auto [promise, resolver] = LkPromises::promiseP(/*obeysStop=*/true);
  // The store is asked for its counter, because next_ may lag behind a write that the caller has
  // already made.
  documents_->nextChangeCounterP()
      ->whenResolvedDo([this, tables, resolver](const Outcome& next) {
        if (!next.isData()) return resolver->resolve(next);
        auto target = static_cast<int64_t>(next[0].number());
        for (Needed* needed : tables) needed->table.needUntil(target);
        waiters_.push_back({tables, target, resolver});
        notifyWaiters();
        resume();
      })
      ->attachTo(this);
  return Promise<void>(promise);
}

void HxIndexStoreMapServer::onClose() { rejectWaiters("The index has been closed"); }

void HxIndexStoreMapServer::rejectWaiters(const std::string& why) {
  // The list is emptied before any promise is resolved, so a callback that adds a new waiter
  // doesn't change the list being walked.
  for (const Waiter& waiter : std::exchange(waiters_, {}))
    waiter.resolver->resolve(Outcome::error(why));
}

std::shared_ptr<void> HxIndexStoreMapServer::follow(const TableNames& names) {
  auto tables = find("follow", names);
  for (Needed* needed : tables) {
    needed->followers++;
    needed->table.needUntil(next_);
  }
  resume();
  // The pointer itself is null, so callers can't test it for success, but a shared_ptr runs its
  // deleter even then. Names given twice are counted up twice and down twice. Letting go doesn't
  // lower neededUntil, so an update that was already asked for goes on.
  return {nullptr, [self = Weak(this), tables](void*) {
            if (!self) return;
            for (Needed* needed : tables) needed->followers--;
          }};
}

Behavior<bool> HxIndexStoreMapServer::isTableUpToDateB(const std::string& table) {
  return find("isTableUpToDateB", {table})[0]->isUpToDate->relayB();
}

void HxIndexStoreMapServer::followCounter() {
  counter_ = documents_->nextChangeCounterB();
  addCloseTarget(counter_.get());
  counter_->onDataB([this](int64_t next) {
    next_ = next;
    for (auto& [name, needed] : tables_)
      if (needed.followers > 0) needed.table.needUntil(next);
    notifyWaiters();
    if (isReady_) resume();  // after a failure there is a pause
  });
}

std::optional<Outcome> HxIndexStoreMapServer::Waiter::result() const {
  // Faults are looked for in all tables first. If one table is behind and another has a fault, the
  // caller gets the error at once instead of waiting for the first. Without any tables the result
  // is success.
  for (const Needed* needed : tables)
    if (!needed->table.fault().empty()) return Outcome::error(needed->table.fault());
  for (const Needed* needed : tables)
    if (!needed->table.isUpToDateAt(target)) return std::nullopt;
  return Outcome::data(true);
}

void HxIndexStoreMapServer::notifyWaiters() {
  if (!isReady_) return;
  for (auto& [name, needed] : tables_)
    if (next_ > 0)
      needed.isUpToDate->set(needed.table.fault().empty() && needed.table.isUpToDateAt(next_));
  // The promises are resolved last, because their callbacks may make new requests.
  std::vector<std::pair<Ref<LkPromiseResolver>, Outcome>> results;
  std::erase_if(waiters_, [&](const Waiter& waiter) {
    std::optional<Outcome> result = waiter.result();
    if (result) results.emplace_back(waiter.resolver, *result);
    return result.has_value();
  });
  for (auto& [resolver, result] : results) resolver->resolve(result);
}

void HxIndexStoreMapServer::postUpdates(const TableNames& tables) {
  for (const std::string& name : tables) tableUpdatedE_->post(name);
}

// From documents to tables.

void HxIndexStoreMapServer::resume() {
  // With a request outstanding there is nothing to start, because its callback continues the
  // chain. That is why resume may be called at any time.
  if (hasBeenOrWillBeClosed() || awaited_.get()) return;
  if (isReady_) return attempt([this] { requestPage(); });
  if (counter_->isErrorNow() || counter_->isDone()) followCounter();
  prepare();
}

void HxIndexStoreMapServer::prepare() {
  database_->readyP()
      ->whenResolvedDo([this](const Outcome& emptied) {
        // Tested before the outcome, since fail would reject the waiting callers, while startOver
        // keeps them.
        if (database_->wasDamaged()) return startOver();
        if (!emptied.isData()) return fail(emptied.message());
        attempt([&] { begin(emptied[0].table()); });
      })
      ->attachTo(this, awaited_);
}

void HxIndexStoreMapServer::begin(const Table& emptied) {
  TableNames updated = writer_.begin();
  for (const Value& name : emptied.items()) updated.push_back(name.toText());
  // Must be set before the calls below: notifyWaiters and requestPage return at once while it is
  // false.
  isReady_ = true;
  postUpdates(updated);
  makeSqlIndexes();
  notifyWaiters();
  requestPage();
}

void HxIndexStoreMapServer::requestPage() {
  if (!isReady_ || awaited_.get()) return;
  const TableIndexer* table = writer_.nextToServe();
  queueSize_->set(writer_.changesBehind());
  if (!table) return;
  // Reading goes on from the mapped rows, not the written ones. With a table written until 100 and
  // mapped until 140, the next page starts at 140.
  int64_t from = table->mappedUntil();
  log_.debug("table %s needs update from %s through %s", table->name(), from, table->neededUntil());
  documents_->changedDocsP(from)
      ->whenResolvedDo([this, from](const Outcome& page) {
        if (page.isData()) return attempt([&] { processPage(from, page[0].table()); });
        log_.error(":changedDocsP failed with message %s", page.message());
        fail(page.message());
      })
      ->attachTo(this, awaited_);
}

void HxIndexStoreMapServer::processPage(int64_t from, const Table& page) {
  log_.debug("received a bunch of changed docs: now what? (n = %d)", page.length());
  // Mapping comes before the next request, which takes its starting point from mappedUntil and
  // would otherwise ask for the same page again.
  writer_.mapPage(from, page);
  requestPage();  // the store reads the next page while this thread writes
  if (writer_.isWriteDue()) {
    TableNames updated = writer_.write();
    queueSize_->set(writer_.changesBehind());
    postUpdates(updated);
    makeSqlIndexes();
  }
  notifyWaiters();
}

void HxIndexStoreMapServer::makeSqlIndexes() {
  if (isMakingSqlIndexes_ || !writer_.lacksSqlIndexes()) return;
  isMakingSqlIndexes_ = true;
  HxIdle::doLater([self = Weak(this)] {
    if (!self || self.get()->hasBeenOrWillBeClosed()) return;
    HxIndexStoreMapServer& server = *self.get();
    // Cleared before the work, so that the call at the end can plan another idle round while
    // indexes are still missing.
    server.isMakingSqlIndexes_ = false;
    if (!server.isReady_) return;
    server.attempt([&] {
      if (server.writer_.makeSqlIndex()) {
        server.notifyWaiters();
        server.requestPage();
      }
      server.makeSqlIndexes();
    });
  });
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
  discardProgress();
  resume();
}

void HxIndexStoreMapServer::fail(const std::string& message) {
  discardProgress();
  bool isFollowed = false;
  for (auto& [name, needed] : tables_) {
    // Needs are reset before the waiters are rejected, because their callbacks may call follow,
    // and the new needs mustn't be overwritten. Unfollowed tables drop to 0, so a later request
    // doesn't bring back old targets.
    needed.table.setNeededUntil(needed.followers > 0 ? next_ : 0);
    isFollowed |= needed.followers > 0;
  }
  rejectWaiters(message);
  if (!isFollowed) return;
  pause_ = HxTimer::alarmAfter(kPause, [this] { resume(); });
}

/// Drops all rows that aren't written yet. How far the tables are will be read from the database
/// again.
void HxIndexStoreMapServer::discardProgress() {
  isReady_ = false;
  // Drops the outstanding request too. If it stayed, the next resume would return without doing
  // anything.
  awaited_.clear();
  writer_.discardPending();
  for (auto& [name, needed] : tables_) needed.isUpToDate->set(false);
}

// The rest.

Rows HxIndexStoreMapServer::query(std::string_view sql, Args arguments,
                                  const std::optional<Table>& tempIds) {
  try {
    return database_->query(sql, arguments, tempIds);
  } catch (const Error&) {
    // The caller gets the error even when the database is being made anew. Other errors, such as a
    // wrong statement, leave updates and waiting callers alone.
    if (database_->wasDamaged()) startOver();
    throw;
  }
}

Table HxIndexStoreMapServer::indexUpdatePerformanceStats() const {
  std::vector<const TableIndexer*> dearestFirst;
  for (auto& [name, table] : writer_.tables())
    if (table.stats().count > 0) dearestFirst.push_back(&table);
  // Sorted by total time, not by the slowest single update: ten updates of 1 come before one of 8.
  std::ranges::stable_sort(dearestFirst, std::greater(),
                           [](auto* indexer) { return indexer->stats().total; });
  Table result{{"docChangeCounterB", next_}};
  for (const TableIndexer* table : dearestFirst) {
    const TableIndexer::Stats& stats = table->stats();
    Value writtenUntil = table->writtenUntil();
    result.append(
        Table{{"tableName", table->name()},
              {"count", stats.count},
              {"min", stats.min},
              {"max", stats.max},
              {"total", stats.total},
              {"niceToHaveUpdatesIgnored", stats.niceToHaveUpdatesIgnored},
              {"tableNeedsUpdateFrom", table->fault().empty() ? writtenUntil : table->fault()}});
  }
  return result;
}

}  // namespace talvo
