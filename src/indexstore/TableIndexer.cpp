#include "indexstore/TableIndexer.h"

#include <algorithm>

#include "database/LkDatabase.h"

namespace talvo {

namespace {
constexpr size_t kOurColumns = 2;  // docId and validRev
}

TableIndexer::TableIndexer(const std::string& name, const HxIndexStoreSchema::Declared& declared)
    : declared_(declared),
      select_("SELECT * FROM " + name + " WHERE docId == ?"),
      delete_("DELETE FROM " + name + " WHERE docId == ?"),
      insert_("INSERT INTO " + name + " VALUES( ?, ?"),
      emit_(declared.columns) {
  for (size_t i = 0; i < declared.columns; i++) insert_ += ", ?";
  insert_ += " )";
}

void TableIndexer::map(const Table& document) {
  const Value& id = document["_id"].isTrue() ? document["_id"] : document["_docId"];
  emit_.document_ = {id, document["_changeCounter"]};
  size_t firstRow = emit_.values_.size();
  declared_.map(document, emit_);
  documents_.push_back({id, firstRow, emit_.values_.size()});
}

void TableIndexer::forgetWaiting() {
  documents_.clear();
  emit_.values_.clear();
}

TableIndexer::Change TableIndexer::write(LkDatabase& database, bool areNew) {
  Change change = Change::none;
  size_t width = kOurColumns + declared_.columns;
  if (areNew) {
    const std::vector<Value>& values = emit_.values_;
    if (values.empty()) return change;
    database.encodeResults(insert_, [&](HxSQLiteStatement& insert) {
      for (size_t row = 0; row < values.size(); row += width) {
        insert.bindByPosition({&values[row], width});
        insert.step();
      }
    });
    return Change::rows;
  }
  database.encodeResults(select_, [&](HxSQLiteStatement& stored) {
    for (const Document& document : documents_)
      change = std::max(change, writeDocument(database, stored, document));
  });
  return change;
}

TableIndexer::Change TableIndexer::writeDocument(LkDatabase& database, HxSQLiteStatement& stored,
                                                 const Document& document) {
  size_t width = kOurColumns + declared_.columns;
  size_t rows = (document.endOfRows - document.firstRow) / width;
  auto row = [&](size_t i) { return Args(&emit_.values_[document.firstRow + i * width], width); };
  stored.bind(document.id);
  bool hadRows = stored.step();
  if (!hadRows && rows == 0) return Change::none;
  Change change = Change::rows;
  if (hadRows) {
    // What is the same, or nearly, can only be told of a single row.
    if (rows == 1) {
      Change difference = compare(stored, row(0));
      if (!stored.step()) change = difference;
    }
    stored.reset();
    if (change == Change::none) return change;
    database.exec(delete_, document.id);
  }
  for (size_t i = 0; i < rows; i++) database.exec(insert_, row(i));
  return change;
}

TableIndexer::Change TableIndexer::compare(const HxSQLiteStatement& stored, Args row) const {
  Change change = Change::none;
  for (size_t i = 0; i < declared_.columns; i++) {
    size_t column = kOurColumns + i;
    if (stored.value(static_cast<int>(column)) == row[column]) continue;
    if (!declared_.niceToHave.contains(i)) return Change::rows;
    change = Change::niceToHave;
  }
  return change;
}

}  // namespace talvo
