#include "reactive/LkRPackedValues.h"

#include <algorithm>
#include <unordered_map>

#include "core/Error.h"
#include "core/Universe.h"

namespace talvo {

namespace {

class ErrorRecord;

/// All errors that exist now, by their message.
struct Errors final : ModuleState {
  std::unordered_map<std::string_view, ErrorRecord*> byMessage;
};

class ErrorRecord final : public Object {
 public:
  explicit ErrorRecord(std::string_view text) : message(text) {}
  ~ErrorRecord() override { Universe::current().state<Errors>().byMessage.erase(message); }
  std::string_view className() const noexcept override { return "LkRPackedValues.error"; }
  std::string toText() const override { return "LkRPackedValues.error( " + message + ")"; }

  const std::string message;
};

/// Holds several values, which are stored directly after the record.
class TupleRecord final : public Counted {
 public:
  static TupleRecord* make(Args values) {
    void* memory = ::operator new(sizeof(TupleRecord) + values.size() * sizeof(Value));
    auto* record = new (memory) TupleRecord(values.size());
    std::uninitialized_copy(values.begin(), values.end(), record->first());
    return record;
  }
  ~TupleRecord() override { std::destroy_n(first(), size_); }
  void operator delete(void* memory) { ::operator delete(memory); }
  Args values() noexcept { return {first(), size_}; }

 private:
  explicit TupleRecord(size_t size) : size_(size) {}
  Value* first() noexcept { return reinterpret_cast<Value*>(this + 1); }
  size_t size_;
};

}  // namespace

Packed::Packed(Args values) : Packed() {
  if (values.size() == 1) {
    value_ = values[0];
  } else if (values.size() > 1) {
    auto record = Ref<TupleRecord>::adopt(TupleRecord::make(values));
    value_ = Value(kSeveral, record.get());
  }
}

Args Packed::recorded() const noexcept {
  if (value_.kind() == kNone) return {};
  return static_cast<TupleRecord*>(value_.counted())->values();
}

bool Packed::equalsRecord(const Packed& other) const noexcept {
  return other.isRecord() && std::ranges::equal(recorded(), other.recorded());
}

std::string_view Packed::message() const noexcept {
  return isError() ? static_cast<ErrorRecord*>(value_.objectUnchecked())->message
                   : std::string_view();
}

Packed Packed::error(std::string_view message) {
  auto& known = Universe::current().state<Errors>().byMessage;
  auto found = known.find(message);
  auto record = found != known.end() ? Ref(found->second) : make<ErrorRecord>(message);
  if (found == known.end()) known.emplace(record->message, record.get());
  Packed result;
  result.value_ = Value(record);
  result.value_.head_ = kError;
  return result;
}

std::string Packed::toText() const {
  if (!isRecord()) return value_.toText();
  std::string text = "LkRPackedValues.tuple( ";
  for (const Value& value : recorded()) {
    if (&value != recorded().begin()) text += ", ";
    text += value.toText();
  }
  return text + ")";
}

namespace LkRPackedValues {

Packed error(const Value& message) {
  if (isError(message)) return message;
  return Packed::error(message.isAbsent() ? "< Unknown Error >" : message.toText());
}

void throwOnError(const Packed& packed) {
  if (packed.isError()) throw Error(std::string(packed.message()));
}

}  // namespace LkRPackedValues

}  // namespace talvo
