#pragma once

#include "core/LkTableArchiving.h"
#include "core/Table.h"

namespace talvo {

/// Returns a document in the form that is written to a document store.
inline Table doc(const std::string& id, std::initializer_list<std::pair<Value, Value>> fields,
                 const char* slot = "main") {
  Table document(fields);
  document.set("_id", id);
  document.set("_slot", slot);
  return document;
}

/// Returns a value as text on one line, such as {name = "Norway",}.
inline std::string onOneLine(const Value& value) {
  if (!value.isTable()) return value.toText();
  std::string text = LkTableArchiving::simpleTableToChunkString(value.table());
  std::erase_if(text, [](char c) { return c == '\n' || c == '\t'; });
  return text;
}

/// Returns the table that a text such as {name = "Norway",} describes. Raises an Error for a
/// malformed text.
inline Table tableOf(std::string_view text) {
  return LkTableArchiving::readHandwritten(text).table();
}

}  // namespace talvo
