#pragma once

// Identifiers of documents, catalogs and users: 32 lower-case hexadecimal digits. Argument checks
// call this kind "uuid". A callback can take a parameter of type Uuid:
//
//   promise->mapDataP([](Uuid album, Table document) { ... });
//
// To store a Uuid in a table, use its text: {"docId", album.text()}.

#include <array>
#include <compare>

#include "core/Call.h"

namespace talvo {

namespace HxArguments_uuid {

constexpr bool isUuid(std::string_view text) noexcept {
  if (text.size() != 32) return false;
  for (char c : text)
    if (!((c >= '0' && c <= '9') || (c >= 'a' && c <= 'f'))) return false;
  return true;
}
inline bool isUuid(const Value& value) noexcept { return value.isText() && isUuid(value.text()); }

}  // namespace HxArguments_uuid

class Uuid {
 public:
  /// Raises an Error if the text isn't 32 lower-case hexadecimal digits.
  explicit Uuid(std::string_view text);
  std::string_view text() const noexcept { return {digits_.data(), digits_.size()}; }
  operator std::string_view() const noexcept { return text(); }
  auto operator<=>(const Uuid&) const = default;

 private:
  std::array<char, 32> digits_;
};

template <>
struct Parameter<Uuid> {
  static constexpr std::string_view name = "uuid";
  static bool fits(const Value& value) { return HxArguments_uuid::isUuid(value); }
  static Uuid read(const Value& value) { return Uuid(value.text()); }
};

}  // namespace talvo
