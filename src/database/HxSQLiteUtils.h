#pragma once

// Values in SQLite columns that have no type of their own: a value is stored beside the kind that
// it had, so that `false`, "false" and nothing come back as they were. Any thread may call this.

#include <string_view>

#include "core/Value.h"

namespace talvo::HxSQLiteUtils {

struct CodedValue {
  Value value;
  /// "boolean", "table", or absent for a value that is stored as it is.
  Value dataType;
};

/// Raises an Error for a table that can't be archived.
CodedValue valueToSqliteValueAndType(const Value& value);
/// Raises an Error for a stored table that can't be read.
Value sqliteValueAndTypeToValue(const Value& value, const Value& dataType);

/// The name of the table that a CREATE TABLE statement makes: the first word that an opening
/// parenthesis follows. Empty when there is none, as for a name in quotes.
std::string_view tableNameFromCreateTableStatement(std::string_view sql) noexcept;

}  // namespace talvo::HxSQLiteUtils
