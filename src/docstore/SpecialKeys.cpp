#include "docstore/SpecialKeys.h"

namespace talvo {

bool isNote(const Value& key) { return key.isText() && key.text().starts_with('_'); }

Table fieldsOf(const Table& document) {
  Table fields;
  for (auto [key, value] : document)
    if (!isNote(key)) fields.set(key, value);
  return fields;
}

bool hasMark(const Value& value, const char* mark) {
  return value.isTable() && value.table()[mark] == true;
}

}  // namespace talvo
