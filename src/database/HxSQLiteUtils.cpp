/*
 * Turns booleans and tables into text with a type name beside it and back again, passing other
 * values through, and picks the table name out of a CREATE TABLE statement.
 */
#include "database/HxSQLiteUtils.h"

#include "core/LkTableArchiving.h"

namespace talvo::HxSQLiteUtils {

CodedValue valueToSqliteValueAndType(const Value& value) {
  if (value.isBoolean()) return {value.toText(), "boolean"};
  if (value.isTable()) {
    return {LkTableArchiving::simpleTableToChunkString(value.table()), "table"};
  }
  return {value, {}};
}

Value sqliteValueAndTypeToValue(const Value& value, const Value& dataType) {
  // An absent value or any text other than "false" reads as true.
  if (dataType == "boolean") return value != "false";
  if (dataType == "table")
    return LkTableArchiving::simpleTableFromChunkString(value.text()).valuesOrThrow()[0];
  return value;
}

std::string_view tableNameFromCreateTableStatement(std::string_view sql) noexcept {
  constexpr std::string_view kDigits = "0123456789";
  constexpr std::string_view kWord =
      "_0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
  while (true) {
    sql.remove_prefix(std::min(sql.find_first_of(kWord), sql.size()));
    if (sql.empty()) return {};
    std::string_view word = sql.substr(0, sql.find_first_not_of(kWord));
    sql.remove_prefix(word.size());
    size_t next = sql.find_first_not_of(" \t\n\v\f\r");
    // Leading digits are cut off, so "12notes(" gives "notes"; a word of digits alone is passed
    // over and the search goes on.
    size_t start = word.find_first_not_of(kDigits);
    if (next != sql.npos && sql[next] == '(' && start != word.npos) return word.substr(start);
  }
}

}  // namespace talvo::HxSQLiteUtils
