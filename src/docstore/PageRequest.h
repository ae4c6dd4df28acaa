#pragma once

// Reads one page of the documents that a store has written since a given number of its change
// counter, in the order of their numbers. `continueFrom` in the page tells where the next page
// begins; whoever continues there misses no change. Deleted documents are included. Both kinds of
// store answer `changedDocs` with such a page.

#include <functional>
#include <string>

#include "core/Table.h"

namespace talvo {

class HxSQLiteStatement;
class LkDatabase;

class PageRequest {
 public:
  static constexpr size_t kMostDocuments = 50;  ///< in a page
  /// The options are:
  ///   fromChangeCounter   the number from which to read; required
  ///   docs                a list of ids, to read only these documents
  ///   idsOnly             reads the ids alone
  ///   limit               the size of the page: at most `kMostDocuments`, or 1000 ids
  /// A higher or missing limit counts as the highest. Raises an Error, which names the store, for
  /// wrong values.
  PageRequest(std::string store, const Table& options);

  struct Source {
    /// The columns that a document is read from. In a row, they come after the document's id and
    /// its change counter.
    std::string_view columns;
    /// The table "documents", and the tables that it is joined with.
    std::string_view tables = "documents";
    /// A further condition with one parameter; empty if there is none.
    std::string_view condition = {};
    Value parameter = {};
  };
  /// Reads the page in one transaction. Leaves out documents for which `documentOf` raises an
  /// Error. The database must have the temporary table TEMP_docIds.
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
