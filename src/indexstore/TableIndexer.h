#pragma once

// Keeps the rows of one index table: calls its map with documents, and writes what came of many of
// them at once. The map server decides when.

#include "indexstore/HxIndexStoreSchema.h"

namespace talvo {

class HxSQLiteStatement;

class TableIndexer {
 public:
  TableIndexer(const std::string& name, const HxIndexStoreSchema::Declared& declared);

  /// Works out the document's rows. Raises what the map raises.
  void map(const Table& document);
  /// How many documents wait to be written.
  size_t waiting() const noexcept { return documents_.size(); }
  void forgetWaiting();

  enum class Change : uint8_t { none, niceToHave, rows };
  /// Writes the rows of the documents that wait, in place of what they had. With `areNew` no
  /// document has any.
  Change write(LkDatabase& database, bool areNew);

 private:
  struct Document {
    Value id;
    size_t firstRow;  // among those that wait
    size_t endOfRows;
  };
  Change writeDocument(LkDatabase& database, HxSQLiteStatement& stored, const Document& document);
  Change compare(const HxSQLiteStatement& stored, Args row) const;

  const HxIndexStoreSchema::Declared& declared_;
  const std::string select_;
  const std::string delete_;
  std::string insert_;
  Emit emit_;
  std::vector<Document> documents_;
};

}  // namespace talvo
