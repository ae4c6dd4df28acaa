#pragma once

// The type of the values that reactive nodes send to one another: one value, several values, no
// value, or an error with a message.
//
// A packed value is immutable and takes 16 bytes. A single value needs no allocation. A function
// that takes a Packed accepts a single value directly, and several in braces:
//
//   title->set("Norway");
//   size->set({640, 480});
//   shutter->post();
//
// Don't confuse this with Outcome, the result of a promise, which begins with a status.

#include <optional>

#include "core/Value.h"

namespace talvo {

class Packed {
 public:
  /// Makes a packed value that contains no values.
  Packed() noexcept { value_.head_ = static_cast<uint64_t>(kNone); }
  Packed(Value value) noexcept : value_(std::move(value)) {}
  template <std::convertible_to<Value> T>
  Packed(const T& value) : Packed(Value(value)) {}
  Packed(Args values);
  Packed(const Values& values) : Packed(Args(values)) {}
  Packed(std::initializer_list<Value> values) : Packed(Args(values.begin(), values.size())) {}

  bool isError() const noexcept { return isError(value_); }
  /// Returns an error's message; an empty text if this isn't an error.
  std::string_view message() const noexcept;
  /// Returns the values. The result is valid as long as this object exists. For an error, the only
  /// value is an object that represents the error.
  Args values() const noexcept { return isRecord() ? recorded() : Args(value_); }
  /// Returns the first value; an absent value if there is none.
  const Value& first() const noexcept { return values()[0]; }

  /// Returns false if it is certain that none of the values is or contains a node.
  bool mayHoldNodes() const noexcept {
    return value_.kind() >= Value::Kind::table && !isError() && value_.kind() != kNone;
  }

  /// Whether both contain the same number of values, and each pair compares equal with ==. Errors
  /// are equal if their messages are equal.
  bool operator==(const Packed& other) const noexcept {
    return value_ == other.value_ || (isRecord() && equalsRecord(other));
  }

  /// Returns a text for messages: one value as its text, several as "LkRPackedValues.tuple( a, b)".
  std::string toText() const;

  /// Makes an error. Errors with the same message share one object.
  static Packed error(std::string_view message);
  static bool isError(const Value& value) noexcept { return (value.head_ & 0xffffff) == kError; }

 private:
  // If there isn't exactly one value, `value_` has a kind that only this class uses. An error is an
  // object with an additional mark, so that it can be recognised quickly.
  static constexpr auto kNone = static_cast<Value::Kind>(0x10);
  static constexpr auto kSeveral = static_cast<Value::Kind>(0x11);
  static constexpr uint64_t kError =
      static_cast<uint64_t>(Value::Kind::object) | Value::kCounted << 8 | 1 << 16;

  bool isRecord() const noexcept { return value_.kind() >= kNone; }
  Args recorded() const noexcept;
  bool equalsRecord(const Packed& other) const noexcept;

  Value value_;
};

namespace LkRPackedValues {

/// Makes an error. A message that isn't a text is converted to one. Without a message, the text is
/// "< Unknown Error >".
Packed error(const Value& message = {});
/// Whether a value represents an error. For functions that also get errors as arguments.
inline bool isError(const Value& value) noexcept { return Packed::isError(value); }
/// If `packed` is an error, raises an Error with its message.
void throwOnError(const Packed& packed);

}  // namespace LkRPackedValues

}  // namespace talvo
