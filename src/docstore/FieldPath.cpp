#include "docstore/FieldPath.h"

#include <algorithm>
#include <charconv>

#include "core/Error.h"
#include "core/LkTableUtils.h"

namespace talvo {

namespace {

/// Converts one part of a path to a key. Up to 15 digits, with or without a minus sign, become a
/// number. More digits stay a text, because a document's id may consist of digits.
Value keyOf(std::string_view part) {
  constexpr size_t kMostDigits = 15;
  std::string_view digits = part.substr(part[0] == '-');
  bool isNumber = !digits.empty() && digits.size() <= kMostDigits &&
                  std::ranges::all_of(digits, [](char c) { return c >= '0' && c <= '9'; });
  if (!isNumber) return part;
  double number = 0;
  std::from_chars(part.data(), part.data() + part.size(), number);
  return number;
}

}  // namespace

FieldPath::FieldPath(std::string_view operation, std::string_view path) {
  while (!path.empty()) {
    std::string_view part = path.substr(0, path.find('/'));
    path.remove_prefix(std::min(part.size() + 1, path.size()));
    if (!part.empty()) keys_.push_back(keyOf(part));
  }
  if (keys_.empty()) throw Error(std::string(operation) + ": fieldPath didn't contain a path");
}

Value FieldPath::in(const Value& document) const {
  Value reached = document;
  for (const Value& key : keys_) reached = LkTableUtils::derefOpt(reached, key);
  return reached;
}

}  // namespace talvo
