#include "indexstore/TableWriter.h"

#include <algorithm>

#include "core/HxTimer.h"

namespace talvo {

namespace {

/// A table that is at most this many changes behind counts as nearly up to date.
constexpr int64_t kNear = 1000;

// A large transaction costs less for each document, but queries have to wait for it.
constexpr double kTransactionSeconds = 0.2;
constexpr double kSmallestBatch = 50;
constexpr double kLargestBatch = 5000;

bool lacksOnlySqlIndexes(const TableWriter::Tables::value_type& entry) {
  return entry.second.lacksOnlySqlIndexes();
}

}  // namespace

TableWriter::TableWriter(Ref<IndexDatabase> database) : database_(std::move(database)) {
  for (auto& [name, declared] : database_->schema().tables())
    tables_.try_emplace(name, name, declared);
}

TableWriter::TableNames TableWriter::begin() {
  TableNames moved;
  for (auto& [name, status] : database_->statusOfTables()) {
    TableIndexer& table = tables_.at(name);
    // A transaction that seemed to fail may have been written after all.
    if (table.writtenUntil() != 0 && table.writtenUntil() != status.writtenUntil)
      moved.push_back(name);
    table.beginAt(status.writtenUntil, status.bulkLoadUntil);
  }
  return moved;
}

/// Tables that are nearly up to date take turns with those that are far behind. So the photo grid
/// stays current while a new table is being filled.
const TableIndexer* TableWriter::nextToServe() {
  dropSqlIndexesOfEmptyTables();
  const TableIndexer* near = nullptr;
  const TableIndexer* farthest = nullptr;
  for (auto& [name, table] : tables_) {
    if (!table.needsDocuments()) continue;
    int64_t next = table.mappedUntil();
    bool isNear = table.neededUntil() - next <= kNear;
    if (isNear && (!near || next < near->mappedUntil())) near = &table;
    if (!farthest || next < farthest->mappedUntil()) farthest = &table;
  }
  servedNear_ = near && !servedNear_;
  return servedNear_ ? near : farthest;
}

/// Creating the SQL indexes of many rows at once is much faster than updating them with every row.
void TableWriter::dropSqlIndexesOfEmptyTables() {
  for (auto& [name, table] : tables_) {
    bool isEmpty = table.mappedUntil() <= 1 && !table.isBulkLoading();
    if (!isEmpty || !table.needsDocuments() || table.neededUntil() <= kNear) continue;
    database_->use([&](LkDatabase& database) {
      database_->schema().dropSqlIndexes(database, name, table.neededUntil());
    });
    table.beginBulkLoad(table.neededUntil());
  }
}

void TableWriter::mapPage(int64_t from, const Table& page) {
  auto end = static_cast<int64_t>(page["continueFrom"].number());
  for (auto& [name, table] : tables_) {
    int64_t next = table.mappedUntil();
    if (table.needsDocuments() && from <= next && next < end) table.mapPage(page, end);
  }
  pendingDocuments_ += page.length();
}

bool TableWriter::isWriteDue() const {
  return std::ranges::any_of(tables_, [this](const auto& entry) {
    const TableIndexer& table = entry.second;
    return table.hasPendingWrite() && (pendingDocuments_ >= batchSize_ || !table.needsDocuments());
  });
}

TableWriter::TableNames TableWriter::write() {
  TableNames updated;
  double start = HxTimer::now();
  database_->use([&](LkDatabase& database) {
    database.withTransactionDo([&] {
      for (auto& [name, table] : tables_)
        if (table.hasPendingWrite() && table.write(database) == TableIndexer::Change::rows)
          updated.push_back(name);
    });
  });
  double perDocument = (HxTimer::now() - start) / (static_cast<double>(pendingDocuments_) + 1);
  batchSize_ = static_cast<size_t>(
      std::clamp(kTransactionSeconds / (perDocument + 1e-9), kSmallestBatch, kLargestBatch));
  pendingDocuments_ = 0;
  for (auto& [name, table] : tables_) table.committed();
  return updated;
}

bool TableWriter::lacksSqlIndexes() const {
  return std::ranges::any_of(tables_, lacksOnlySqlIndexes);
}

bool TableWriter::makeSqlIndex() {
  auto found = std::ranges::find_if(tables_, lacksOnlySqlIndexes);
  if (found == tables_.end()) return false;
  auto& [name, table] = *found;
  bool wasMissing = database_->use([&](LkDatabase& database) {
    return database_->schema().makeSqlIndex(database, table.name());
  });
  if (!wasMissing) table.endBulkLoad();
  return !wasMissing;
}

void TableWriter::discardPending() {
  pendingDocuments_ = 0;
  for (auto& [name, table] : tables_) table.discardPending();
}

int64_t TableWriter::changesBehind() const {
  int64_t from = 0;
  int64_t until = 0;
  for (auto& [name, table] : tables_) {
    if (!table.fault().empty() || table.isUpToDateAt(table.neededUntil())) continue;
    from = until == 0 ? table.writtenUntil() : std::min(from, table.writtenUntil());
    until = std::max(until, table.neededUntil());
  }
  return until - from;
}

}  // namespace talvo
