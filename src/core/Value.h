#pragma once

// A value is absent, a boolean, a number, a text, a table, a function or an object.
//
// It takes 16 bytes and is cheap to copy. Texts of up to 14 bytes need no allocation. `false`, an
// absent value and JSON's null are three different values. `==` compares numbers and texts by
// content, and everything else by identity; NaN isn't equal to anything. A value must never be used
// on another thread; to send it there, use PlainValues.

#include <bit>
#include <cstring>
#include <initializer_list>
#include <optional>
#include <typeinfo>

#include "core/Ref.h"

namespace talvo {

class Table;
class TableStorage;
class Function;
class FunctionBody;

class Value {
 public:
  enum class Kind : uint8_t { absent, boolean, number, text, table, function, object };

  constexpr Value() noexcept : head_(0), payload_(0) {}
  Value(std::same_as<bool> auto value) noexcept
      : head_(static_cast<uint64_t>(Kind::boolean)), payload_(value) {}
  template <class T>
  requires(std::is_arithmetic_v<T> && !std::same_as<T, bool>) Value(T value)
  noexcept
      : head_(static_cast<uint64_t>(Kind::number)),
        payload_(std::bit_cast<uint64_t>(static_cast<double>(value))) {}
  Value(std::string_view text) : Value() {
    // For a literal, the compiler reduces this to two constants.
    const size_t size = text.size();  // __builtin_constant_p needs a variable here, not a call
    if (__builtin_constant_p(size) && size <= kInside) {
      setInside(text);
    } else {
      setText(text);
    }
  }
  Value(const char* text) : Value(std::string_view(text)) {}
  Value(const std::string& text) : Value(std::string_view(text)) {}
  Value(const Table& table) noexcept;
  Value(const Function& function) noexcept;
  template <std::derived_from<Object> T>
  Value(const Ref<T>& object) noexcept : Value(static_cast<const Object*>(object.get())) {}
  template <class T>
  Value(const std::optional<T>& value) : Value(value ? Value(*value) : Value()) {}
  explicit Value(const Object* object) noexcept;

  Value(const Value& other) noexcept : head_(other.head_), payload_(other.payload_) {
    if (isCounted()) counted()->retain();
  }
  Value(Value&& other) noexcept
      : head_(std::exchange(other.head_, 0)), payload_(std::exchange(other.payload_, 0)) {}
  Value& operator=(const Value& other) noexcept {
    Value(other).swap(*this);
    return *this;
  }
  Value& operator=(Value&& other) noexcept {
    Value(std::move(other)).swap(*this);
    return *this;
  }
  ~Value() {
    if (isCounted()) counted()->release();
  }
  void swap(Value& other) noexcept {
    std::swap(head_, other.head_);
    std::swap(payload_, other.payload_);
  }

  Kind kind() const noexcept { return static_cast<Kind>(head_ & 0xff); }
  /// The name of the value's kind in messages: "nil", "boolean", "number", "string", "table",
  /// "function" or "userdata".
  std::string_view kindName() const noexcept;

  bool isAbsent() const noexcept { return kind() == Kind::absent; }
  bool isBoolean() const noexcept { return kind() == Kind::boolean; }
  bool isNumber() const noexcept { return kind() == Kind::number; }
  bool isText() const noexcept { return kind() == Kind::text; }
  bool isTable() const noexcept { return kind() == Kind::table; }
  bool isFunction() const noexcept { return kind() == Kind::function; }
  bool isObject() const noexcept { return kind() == Kind::object; }
  /// Whether the value is neither absent nor false.
  bool isTrue() const noexcept { return !isAbsent() && !(isBoolean() && payload_ == 0); }

  // Each of these functions raises an Error if the value is of another kind. The message names both
  // kinds.
  bool boolean() const { return expect(Kind::boolean), payload_ != 0; }
  double number() const { return expect(Kind::number), std::bit_cast<double>(payload_); }
  /// The result stays valid only as long as this Value object exists unchanged.
  std::string_view text() const { return expect(Kind::text), textUnchecked(); }
  Table table() const;
  Function function() const;
  Object* object() const { return expect(Kind::object), objectUnchecked(); }

  /// Returns the table; an empty one if the value isn't a table.
  Table tableOrEmpty() const;
  /// Returns the text; an empty one if the value isn't a text.
  std::string textOrEmpty() const { return isText() ? std::string(text()) : std::string(); }

  /// Returns the object if it belongs to class T, otherwise null.
  template <class T>
  T* as() const noexcept {
    if (!isObject()) return nullptr;
    if constexpr (std::is_final_v<T>) {  // comparing types is faster than a dynamic_cast
      Object& object = *objectUnchecked();
      return typeid(object) == typeid(T) ? static_cast<T*>(&object) : nullptr;
    } else {
      return dynamic_cast<T*>(objectUnchecked());
    }
  }

  /// Returns a pointer that identifies a table, function or object. Returns null for every other
  /// value.
  Counted* identity() const noexcept { return kind() >= Kind::table ? counted() : nullptr; }

  friend bool operator==(const Value& a, const Value& b) noexcept {
    if (a.head_ != b.head_) return false;
    if (a.isNumber()) return std::bit_cast<double>(a.payload_) == std::bit_cast<double>(b.payload_);
    return a.payload_ == b.payload_ || (a.isText() && a.isCounted() && a.equalsLongText(b));
  }

  /// Returns the value as text for messages: numbers as with "%.14g", "nil" for an absent value,
  /// "table" for any table, and a text unchanged.
  std::string toText() const;

 private:
  friend class Table;
  friend class TableStorage;
  friend class Function;
  friend class Packed;
  friend class WeakValue;

  // `head_` begins with the kind (first byte). The second byte is `kCounted` if the payload points
  // to a reference-counted object, otherwise the length of a short text. A short text is stored in
  // the remaining 14 bytes, padded with zeros. For a long text, the remaining 6 bytes of `head_`
  // hold its first 6 bytes, so most comparisons don't have to read the text itself.
  static constexpr uint64_t kCounted = 0xff;
  static constexpr size_t kInside = 14;
  static_assert(std::endian::native == std::endian::little, "the layout above counts on it");

  Value(Kind kind, const Counted* counted) noexcept
      : head_(static_cast<uint64_t>(kind) | kCounted << 8),
        payload_(reinterpret_cast<uint64_t>(counted)) {
    counted->retain();
  }
  bool isCounted() const noexcept { return (head_ >> 8 & 0xff) == kCounted; }
  Counted* counted() const noexcept { return reinterpret_cast<Counted*>(payload_); }
  Object* objectUnchecked() const noexcept { return static_cast<Object*>(counted()); }
  void expect(Kind kind) const {
    if (this->kind() != kind) failExpectation(kind);
  }
  [[noreturn]] void failExpectation(Kind kind) const;
  std::string_view textUnchecked() const noexcept;
  bool equalsLongText(const Value& other) const noexcept;
  void setText(std::string_view text);
  static uint64_t headOfLongText(std::string_view text) noexcept {
    return static_cast<uint64_t>(Kind::text) | kCounted << 8 | load<uint64_t>(text.data()) << 16;
  }

  /// Reads a little-endian number of type N from memory.
  template <class N>
  static uint64_t load(const char* bytes) noexcept {
    N number;
    std::memcpy(&number, bytes, sizeof number);
    return number;
  }
  void setInside(std::string_view text) noexcept {
    const char* bytes = text.data();
    size_t size = text.size();
    // Some loads overlap: they read the bytes in the middle twice, and put them in the same place.
    uint64_t low = 0, high = 0;  // bytes 0 to 7 and 8 to 13
    if (size >= 8) {
      low = load<uint64_t>(bytes);
      if (size > 8) high = load<uint64_t>(bytes + size - 8) >> 8 * (16 - size);
    } else if (size >= 4) {
      low = load<uint32_t>(bytes) | load<uint32_t>(bytes + size - 4) << 8 * (size - 4);
    } else if (size > 0) {
      low = load<uint8_t>(bytes) | load<uint8_t>(bytes + size / 2) << 8 * (size / 2) |
            load<uint8_t>(bytes + size - 1) << 8 * (size - 1);
    }
    head_ = static_cast<uint64_t>(Kind::text) | size << 8 | low << 16;
    payload_ = low >> 48 | high << 16;
  }

  uint64_t head_;
  uint64_t payload_;
};

/// A reference-counted text that is too long to fit in a Value. Its bytes are stored directly after
/// the object.
class TextStorage final : public Counted {
 public:
  static TextStorage* make(std::string_view text);
  std::string_view view() const noexcept {
    return {reinterpret_cast<const char*>(this + 1), size_};
  }

 private:
  explicit TextStorage(uint32_t size) noexcept : size_(size) {}
  void unreferenced() noexcept override;
  uint32_t size_;
};

inline std::string_view Value::textUnchecked() const noexcept {
  if (isCounted()) return static_cast<const TextStorage*>(counted())->view();
  return {reinterpret_cast<const char*>(this) + 2, head_ >> 8 & 0xff};
}

/// A view of consecutive values, such as the arguments of a call. An index past the end gives an
/// absent value.
class Args {
 public:
  constexpr Args() noexcept = default;
  constexpr Args(const Value* first, size_t size) noexcept : first_(first), size_(size) {}
  Args(const Value& one) noexcept : first_(&one), size_(1) {}

  size_t size() const noexcept { return size_; }
  bool empty() const noexcept { return size_ == 0; }
  const Value& operator[](size_t index) const noexcept {
    return index < size_ ? first_[index] : kAbsent;
  }
  /// The values from this index on.
  Args from(size_t index) const noexcept {
    return index < size_ ? Args(first_ + index, size_ - index) : Args();
  }
  const Value* begin() const noexcept { return first_; }
  const Value* end() const noexcept { return first_ + size_; }

  static const Value kAbsent;

 private:
  const Value* first_ = nullptr;
  size_t size_ = 0;
};

/// A list of values, some of which may be absent. Up to two values are stored without an
/// allocation.
class Values {
 public:
  Values() noexcept : data_(inside()) {}
  Values(std::initializer_list<Value> values) : Values(Args(values.begin(), values.size())) {}
  explicit Values(Args values);
  Values(const Values& other) : Values(Args(other)) {}
  Values(Values&& other) noexcept;
  Values& operator=(Values other) noexcept;
  ~Values() { clear(); }

  void push(Value value);
  void append(Args values);
  void clear() noexcept;

  operator Args() const noexcept { return {data_, size_}; }
  size_t size() const noexcept { return size_; }
  bool empty() const noexcept { return size_ == 0; }
  /// Returns the value at this index; an absent value past the end.
  const Value& operator[](size_t index) const noexcept { return Args(*this)[index]; }
  const Value* begin() const noexcept { return data_; }
  const Value* end() const noexcept { return data_ + size_; }

 private:
  static constexpr uint32_t kInside = 2;
  Value* inside() noexcept { return reinterpret_cast<Value*>(room_); }
  void takeFrom(Values& other) noexcept;

  Value* data_;
  uint32_t size_ = 0;
  uint32_t capacity_ = kInside;
  alignas(Value) std::byte room_[kInside * sizeof(Value)];
};

}  // namespace talvo
