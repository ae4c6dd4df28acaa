/*
 * Checks a value against a named type before storing both under a key, so that a property can be
 * read back just under the type it was set with.
 */
#include "extras/HxBaseProperties.h"

#include <algorithm>

#include "core/Call.h"
#include "core/PlainValues.h"

namespace talvo {

namespace {

bool isOfType(const Value& value, std::string_view type) {
  if (type == "string") return value.isText();
  if (type == "bool") return value.isBoolean();
  if (type == "int") return Parameter<int64_t>::fits(value);
  if (type == "uint") return Parameter<uint64_t>::fits(value);
  if (type == "float" || type == "double") return value.isNumber();
  if (type == "LkData") return value.as<DataBlob>() != nullptr;
  if (type != "stringlist") throw Error("There is no property type " + std::string(type));
  if (!value.isTable()) return false;
  // A table with named fields is no list: {a = "b"} has 0 items but a count of 1. An empty table
  // passes, with 0 and 0.
  Args items = value.table().items();
  return items.size() == value.table().count() && std::ranges::all_of(items, &Value::isText);
}

}  // namespace

void HxBaseProperties::addProperty(std::string key, std::string_view type, const Value& value) {
  if (!isOfType(value, type))
    throw Error("The property " + key + " is of type " + std::string(type) + ", not " +
                std::string(value.kindName()));
  // Replaces the type along with the value, so a key has one type at a time.
  properties_.insert_or_assign(std::move(key), Property{std::string(type), value});
}

Value HxBaseProperties::property(std::string_view key, std::string_view type) const {
  auto found = properties_.find(key);
  // Type names are compared as texts: what was set as float reads as absent under double.
  return found != properties_.end() && found->second.type == type ? found->second.value : Value();
}

}  // namespace talvo
