#include "core/Outcome.h"

#include <algorithm>
#include <memory>

#include "core/LkCancelErrors.h"

namespace talvo {

Outcome::Record* Outcome::Record::make(std::string_view status, Args values) {
  void* memory = ::operator new(sizeof(Record) + values.size() * sizeof(Value));
  return new (memory) Record(status, values);
}

Outcome::Record::Record(std::string_view status, Args values)
    : count(static_cast<uint32_t>(values.size())), status(status) {
  std::uninitialized_copy(values.begin(), values.end(), reinterpret_cast<Value*>(this + 1));
}

Outcome::Record::~Record() { std::destroy_n(reinterpret_cast<Value*>(this + 1), count); }

Outcome::Outcome(std::string_view status, Args values)
    : record_(Ref<Record>::adopt(Record::make(status, values))) {}

Args Outcome::valuesOrThrow() const {
  if (isCanceled()) LkCancelErrors::throwCancelError();
  if (isError()) throw Error(message());
  return values();
}

bool Outcome::operator==(const Outcome& other) const noexcept {
  return isSame(other) || (!isCanceled() && !other.isCanceled() && status() == other.status() &&
                           std::ranges::equal(values(), other.values()));
}

std::string Outcome::toText() const {
  if (isCanceled()) return "canceled";
  std::string text(status());
  for (const Value& value : values()) text += ", " + value.toText();
  return text;
}

}  // namespace talvo
