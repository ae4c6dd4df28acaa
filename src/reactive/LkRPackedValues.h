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

#include "core/Value.h"

namespace talvo {

class Packed {
 public:
  /// No value at all.
  Packed() noexcept { value_.head_ = static_cast<uint64_t>(kNone); }
  Packed(Value value) noexcept : value_(std::move(value)) {}
  template <std::convertible_to<Value> T>
  Packed(const T& value) : Packed(Value(value)) {}
  Packed(Args values);
  Packed(const Values& values) : Packed(Args(values)) {}
  Packed(std::initializer_list<Value> values) : Packed(Args(values.begin(), values.size())) {}

  bool isError() const noexcept { return isError(value_); }
  /// The message of an error; else empty.
  std::string_view message() const noexcept;
  /// The values, valid as long as this very object is. An error has one: itself, as an object.
  Args values() const noexcept { return isRecord() ? recorded() : Args(value_); }
  /// The first value; absent if there is none.
  const Value& first() const noexcept { return values()[0]; }

  /// Whether nodes may be among the values, or in them.
  bool mayHoldNodes() const noexcept {
    return value_.kind() >= Value::Kind::table && !isError() && value_.kind() != kNone;
  }

  /// Equal count and plainly equal values; errors are equal when their messages are.
  bool operator==(const Packed& other) const noexcept {
    return value_ == other.value_ || (isRecord() && equalsRecord(other));
  }

  /// For messages: one value as its text, several as "LkRPackedValues.tuple( a, b)".
  std::string toText() const;

  /// An error. Those with the same message share one record.
  static Packed error(std::string_view message);
  static bool isError(const Value& value) noexcept { return (value.head_ & 0xffffff) == kError; }

 private:
  // Any other number of values than one is a kind of value that nobody else has. An error is an
  // object, and marked so that it is told from other objects at a glance.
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

/// An error. A message that is no text becomes one; without any it is "< Unknown Error >".
Packed error(const Value& message = {});
/// Whether a value is an error, as functions that are called with errors see them.
inline bool isError(const Value& value) noexcept { return Packed::isError(value); }
/// Raises the message of an error as an Error.
void throwOnError(const Packed& packed);

}  // namespace LkRPackedValues

}  // namespace talvo
