#include "core/Value.h"

#include <memory>
#include <stdexcept>

#include "core/Call.h"
#include "core/Error.h"
#include "core/Literals.h"

namespace talvo {

const Value Args::kAbsent;

TextStorage* TextStorage::make(std::string_view text) {
  if (text.size() > UINT32_MAX) throw std::length_error("A text is too long");
  void* memory = Pool::allocate(sizeof(TextStorage) + text.size());
  auto* storage = new (memory) TextStorage(static_cast<uint32_t>(text.size()));
  std::memcpy(static_cast<void*>(storage + 1), text.data(), text.size());
  return storage;
}

void TextStorage::unreferenced() noexcept {
  size_t size = sizeof(TextStorage) + size_;
  std::destroy_at(this);
  Pool::release(this, size);
}

void Value::setText(std::string_view text) {
  if (text.size() <= kInside) return setInside(text);
  payload_ = reinterpret_cast<uint64_t>(static_cast<Counted*>(TextStorage::make(text)));
  head_ = headOfLongText(text);
}

Value::Value(const Object* object) noexcept : Value() {
  if (object) *this = Value(Kind::object, object);
}

std::string_view Value::kindName() const noexcept {
  constexpr std::string_view kNames[] = {"nil",   "boolean",  "number",  "string",
                                         "table", "function", "userdata"};
  return kNames[static_cast<size_t>(kind())];
}

void Value::failExpectation(Kind kind) const {
  Value sample;
  sample.head_ = static_cast<uint64_t>(kind);
  throw Error(std::string(sample.kindName()) + " expected, got " + std::string(kindName()));
}

bool Value::equalsLongText(const Value& other) const noexcept {
  return textUnchecked() == other.textUnchecked();
}

std::string Value::toText() const {
  switch (kind()) {
    case Kind::absent:
      return "nil";
    case Kind::boolean:
      return payload_ ? "true" : "false";
    case Kind::number: {
      std::string text;
      Literals::appendNumber(text, std::bit_cast<double>(payload_));
      return text;
    }
    case Kind::text:
      return std::string(textUnchecked());
    case Kind::table:
      return "table";
    default:
      return objectUnchecked()->toText();
  }
}

Values::Values(Args values) : Values() { append(values); }

Values::Values(Values&& other) noexcept : Values() { takeFrom(other); }

Values& Values::operator=(Values other) noexcept {
  clear();
  takeFrom(other);
  return *this;
}

void Values::takeFrom(Values& other) noexcept {
  if (other.data_ != other.inside()) {
    data_ = std::exchange(other.data_, other.inside());
    size_ = std::exchange(other.size_, 0);
    capacity_ = std::exchange(other.capacity_, kInside);
    return;
  }
  for (uint32_t i = 0; i < other.size_; i++) new (data_ + size_++) Value(std::move(other.data_[i]));
  other.clear();
}

void Values::push(Value value) {
  if (size_ == capacity_) {
    auto* larger = static_cast<Value*>(::operator new(sizeof(Value) * capacity_ * 2));
    // Values can be moved by copying their bytes.
    std::memcpy(static_cast<void*>(larger), data_, sizeof(Value) * size_);
    if (data_ != inside()) ::operator delete(data_);
    data_ = larger;
    capacity_ *= 2;
  }
  new (data_ + size_++) Value(std::move(value));
}

void Values::append(Args values) {
  for (const Value& value : values) push(value);
}

void Values::clear() noexcept {
  for (uint32_t i = 0; i < size_; i++) data_[i].~Value();
  if (data_ != inside()) ::operator delete(data_);
  data_ = inside();
  size_ = 0;
  capacity_ = kInside;
}

}  // namespace talvo
