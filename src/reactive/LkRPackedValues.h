#pragma once

// The values that travel between reactive nodes: one value, several, none at all, or an error with
// its message.
//
// A packed value is immutable and 16 bytes. Packing one value costs nothing; several share one
// record. Where a packed value is expected, write one value as it is and several in braces:
//
//   title->set("Norway");
//   size->set({640, 480});
//   shutter->post();
//
// Not to be confused with Outcome, the status-first result of a promise.

#include <optional>

#include "core/Call.h"
#include "core/Outcome.h"

namespace talvo {

class Packed {
 public:
  /// No value at all.
  Packed() noexcept;
  template <std::convertible_to<Value> T>
  Packed(const T& value) : Packed(Value(value)) {}
  Packed(Value value) noexcept;
  Packed(std::initializer_list<Value> values) : Packed(Args(values.begin(), values.size())) {}
  Packed(Args values);
  Packed(const Values& values) : Packed(Args(values)) {}

  bool isError() const noexcept;
  /// The message of an error; else empty.
  std::string_view message() const noexcept;

  /// The values, valid as long as this very object is. An error is one value: itself.
  Args values() const noexcept;

  /// Equal count and plainly equal values, or errors with equal messages.
  bool operator==(const Packed& other) const noexcept;

  /// For messages: one value as its text, "LkRPackedValues.tuple( a, b)",
  /// "LkRPackedValues.error( message)".
  std::string toText() const;

 private:
  Value value_;
};

namespace LkRPackedValues {

/// An error. Errors with the same message share one record. Without a message it is
/// "< Unknown Error >".
Packed error(const std::optional<Value>& message = std::nullopt);

/// Raises the message of an error as an Error.
void throwOnError(const Packed& packed);

}  // namespace LkRPackedValues

}  // namespace talvo
