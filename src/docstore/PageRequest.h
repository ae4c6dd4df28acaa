#pragma once

// A page of the documents that a store has written since some number of its change counter, in the
// order of their numbers. Whoever remembers `continueFrom`, where the next page begins, misses
// nothing. Both kinds of store answer `changedDocs` with such a page.

#include <functional>
#include <string>

#include "core/Table.h"

namespace talvo {

class HxSQLiteStatement;
class LkDatabase;

class PageRequest {
 public:
  /// The options are `fromChangeCounter`, `limit` (at most 50), `docs` (a list of ids), and
  /// `idsOnly` for a page of up to 1000 ids. Raises an Error, which names the store, for others.
  PageRequest(std::string store, const Table& options);

  struct Source {
    /// What a document is read from, behind its id and its number.
    std::string_view columns;
    /// The table "documents", and what it is joined with.
    std::string_view tables = "documents";
    /// A further condition with one parameter, or none.
    std::string_view condition = {};
    Value parameter = {};
  };
  /// Reads the page in one transaction, without documents for which `documentOf` raises an Error.
  /// The database has the temporary table TEMP_docIds.
  Table pageOf(LkDatabase& database, const Source& source,
               const std::function<Table(const HxSQLiteStatement& row)>& documentOf) const;

 private:
  [[noreturn]] void fail(const std::string& fault) const;
  void checkLimit();
  std::string sqlFor(const Source& source) const;

  std::string store_;
  Value from_;
  Value limit_;
  Value docs_;
  bool idsOnly_;
};

}  // namespace talvo
