#pragma once

// Stores values in SQLite columns that have no type of their own. A second column names each
// value's type, so that `false`, "false" and an absent value are read back as they were. Any thread
// may call these functions.

#include <string_view>

#include "core/Value.h"

namespace talvo::HxSQLiteUtils {

struct CodedValue {
  Value value;
  /// The type to store beside the value: "boolean" for the text "true" or "false", "table" for the
  /// text of a table (core/LkTableArchiving.h). Absent for a value that SQLite stores as it is.
  Value dataType;
};

/// Converts a value to the two columns that are stored. Raises an Error for a table that can't be
/// serialised.
CodedValue valueToSqliteValueAndType(const Value& value);
/// Restores a value from its two columns. Raises an Error for a stored table that can't be parsed.
Value sqliteValueAndTypeToValue(const Value& value, const Value& dataType);

/// Returns the name of the table that a CREATE TABLE statement creates: the first word that is
/// followed by an opening parenthesis. Returns an empty text if there is none. A name in quotes
/// isn't found.
std::string_view tableNameFromCreateTableStatement(std::string_view sql) noexcept;

}  // namespace talvo::HxSQLiteUtils
