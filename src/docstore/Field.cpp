#include "docstore/Field.h"

namespace talvo {

namespace {

/// Returns a copy of the table in which the field at the path `names` has the given value.
Table with(const Value& table, const char* const* names, const Value& value) {
  Table copy = table.tableOrEmpty().copy();
  if (copy["_delete"] == true) copy = {{"_replace", true}};  // created anew with only this field
  copy.set(*names, names[1] ? Value(with(copy[*names], names + 1, value)) : value);
  return copy;
}

}  // namespace

const Value& FieldLocation::find(const Table& document) const noexcept {
  const Value* value = &document[names_[0]];
  for (const char* const* name = names_ + 1; *name; name++) {
    if (!value->isTable()) return Args::kAbsent;
    value = &value->table()[*name];
  }
  return *value;
}

void FieldLocation::put(Table& document, const Value& value) const {
  const Value& table = document[names_[0]];
  document.set(names_[0], names_[1] ? Value(with(table, names_ + 1, value)) : value);
}

std::string FieldLocation::path() const {
  std::string path = names_[0];
  for (const char* const* name = names_ + 1; *name; name++) path.append("/").append(*name);
  return path;
}

}  // namespace talvo
