/*
 * Maps pages of documents to rows, keeps these in memory, and writes them to the table together.
 * mapPage collects rows in emit_ and their bounds in documents_; write stores them inside the
 * caller's transaction; then committed accepts the new position, or discardPending goes back to
 * the last one so that the documents can be mapped again. In a bulk load rows are only inserted,
 * otherwise a document's old rows are compared and replaced.
 */
#include "indexstore/TableIndexer.h"

#include <algorithm>

#include "core/HxTimer.h"
#include "database/LkDatabase.h"

namespace talvo {

namespace {

constexpr size_t kOurColumns = 2;  // docId and validRev

/// Adds its own lifetime in seconds to `sum`.
class Stopwatch {
 public:
  explicit Stopwatch(double& sum) : sum_(sum), start_(HxTimer::now()) {}
  ~Stopwatch() { sum_ += HxTimer::now() - start_; }
  Stopwatch(const Stopwatch&) = delete;

 private:
  double& sum_;
  double start_;
};

}  // namespace

TableIndexer::TableIndexer(std::string name, const HxIndexStoreSchema::Declared& declared)
    : name_(std::move(name)),
      declared_(declared),
      width_(kOurColumns + declared.columns),
      select_("SELECT * FROM " + name_ + " WHERE docId == ?"),
      delete_("DELETE FROM " + name_ + " WHERE docId == ?"),
      insert_("INSERT INTO " + name_ + " VALUES( ?"),
      emit_(declared.columns) {
  // The first placeholder is there already, so three declared columns give five in all.
  for (size_t i = 1; i < width_; i++) insert_ += ", ?";
  insert_ += " )";
}

void TableIndexer::beginAt(int64_t writtenUntil, std::optional<int64_t> bulkLoadUntil) {
  writtenUntil_ = writtenUntil;
  bulkLoadUntil_ = bulkLoadUntil;
  // This copies writtenUntil_ to mappedUntil_, so it has to follow the assignment above.
  discardPending();
}

void TableIndexer::mapPage(const Table& page, int64_t end) {
  // The new end is set before mapping, and the loop takes the numbers from the old end up to it.
  // With 100 mapped, a page until 500 and a bulk load until 300, documents 100 to 299 are mapped
  // now.
  int64_t from = std::exchange(mappedUntil_, bulkLoadUntil_ ? std::min(end, *bulkLoadUntil_) : end);
  Stopwatch watch(seconds_);
  try {
    for (const Value& item : page.items()) {
      Table document = item.table();
      const Value& changeCounter = document["_changeCounter"];
      auto number = static_cast<int64_t>(changeCounter.number());
      if (number < from || number >= mappedUntil_) continue;
      const Value& id = document["_id"].isTrue() ? document["_id"] : document["_docId"];
      emit_.document_ = {id, changeCounter};
      size_t firstRow = emit_.values_.size();
      declared_.map(document, emit_);
      // A document without rows is recorded too, because its old rows may have to be deleted.
      // Indexes are kept, as the values can move while they grow.
      documents_.push_back({id, firstRow, emit_.values_.size()});
    }
  } catch (...) {
    fault_ = currentErrorMessage();
    // All pending rows go, including those of earlier pages that aren't written yet.
    discardPending();
    countUpdate();
  }
}

void TableIndexer::discardPending() {
  documents_.clear();
  emit_.values_.clear();
  mappedUntil_ = writtenUntil_;
}

void TableIndexer::committed() {
  writtenUntil_ = mappedUntil_;
  discardPending();
}

TableIndexer::Change TableIndexer::write(LkDatabase& database) {
  Change change = Change::none;
  {
    Stopwatch watch(seconds_);
    change = writeRows(database);
    // The position is recorded in the same transaction as the rows, even if no row changed, so
    // that after a restart both still match.
    database.exec("UPDATE indexStatus SET needsUpdateFrom = ? WHERE indexTableName = ?",
                  mappedUntil_, name_);
  }
  countUpdate();
  if (change == Change::niceToHave) stats_.niceToHaveUpdatesIgnored++;
  return change;
}

void TableIndexer::countUpdate() {
  // The initial 0 would otherwise remain the minimum forever.
  stats_.min = stats_.count == 0 ? seconds_ : std::min(stats_.min, seconds_);
  stats_.max = std::max(stats_.max, seconds_);
  stats_.total += std::exchange(seconds_, 0);
  stats_.count++;
}

TableIndexer::Change TableIndexer::writeRows(LkDatabase& database) {
  Change change = Change::none;
  if (!bulkLoadUntil_) {
    database.encodeResults(select_, [&](HxSQLiteStatement& stored) {
      // The enumerators are ordered by weight, so the maximum is the strongest change of any
      // document.
      for (const Document& document : documents_)
        change = std::max(change, writeDocument(database, stored, document));
    });
  } else if (!emit_.values_.empty()) {
    change = Change::rows;
    database.encodeResults(insert_, [&](HxSQLiteStatement& insert) {
      for (size_t row = 0; row < emit_.values_.size(); row += width_) {
        insert.bindByPosition({&emit_.values_[row], width_});
        insert.step();
      }
    });
  }
  return change;
}

TableIndexer::Change TableIndexer::writeDocument(LkDatabase& database, HxSQLiteStatement& stored,
                                                 const Document& document) {
  auto row = [&](size_t first) { return Args(&emit_.values_[first], width_); };
  size_t count = (document.endOfRows - document.firstRow) / width_;
  stored.bind(document.id);
  bool hadRows = stored.step();
  if (!hadRows && count == 0) return Change::none;
  Change change = Change::rows;
  if (hadRows) {
    // The new rows are compared with the stored ones only if there is a single row.
    if (count == 1) {
      // The comparison must come before the next step, which leaves the row. If a second stored
      // row follows, the result stays Change::rows.
      Change difference = compare(stored, row(document.firstRow));
      if (!stored.step()) change = difference;
    }
    // Ends the reading of the old rows before they are deleted. If nothing differs, the stored row
    // stays as it is, with its old validRev.
    stored.reset();
    if (change == Change::none) return change;
    database.exec(delete_, document.id);
  }
  for (size_t first = document.firstRow; first < document.endOfRows; first += width_)
    database.exec(insert_, row(first));
  return change;
}

TableIndexer::Change TableIndexer::compare(const HxSQLiteStatement& stored, Args row) const {
  Change change = Change::none;
  // The first two columns are skipped: docId was the search key, and validRev differs after every
  // change. niceToHave counts from the first declared column, so table column 3 is its number 1.
  for (size_t column = kOurColumns; column < width_; column++) {
    if (stored.value(static_cast<int>(column)) == row[column]) continue;
    if (!declared_.niceToHave.contains(column - kOurColumns)) return Change::rows;
    change = Change::niceToHave;
  }
  return change;
}

}  // namespace talvo
