#pragma once

// Reads what is left of an overlay store's documents in a damaged database file. SQLite itself
// can't do this: it finds a row only if all pages that lead to it are intact, and it refuses a file
// that was cut off. This reader looks at every page for itself instead.

#include <functional>
#include <string>
#include <string_view>

#include "core/Value.h"

namespace talvo::DamagedDatabase {

/// A row of the table `documents` (ZuDocStoreImp.h). Its values can be decoded.
struct Row {
  std::string_view docId;
  std::string_view docType;
  int64_t changeCounter;
  Value serverBaseValue;  ///< the encoded bytes; absent if there are none, or if they are damaged
  Value localOverlay;     ///< the encoded bytes; absent if there are none
};

/// Calls `use` with each row that can still be read. Earlier versions of a document may follow or
/// precede the latest one, which has the highest change counter. Raises an Error if the disk fails.
/// The database must be closed.
void readDocuments(const std::string& path, const std::function<void(const Row&)>& use);

}  // namespace talvo::DamagedDatabase
