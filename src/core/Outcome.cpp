#include "core/Outcome.h"

#include <algorithm>
#include <memory>

#include "core/LkCancelErrors.h"

namespace talvo {

Outcome::Record* Outcome::makeRecord(Status kind, size_t count, std::string_view status) {
  void* memory = Pool::allocate(sizeof(Record) + count * sizeof(Value));
  if (kind == Status::data) return new (memory) Record(kind, Value("data"), count);
  return new (memory) Record(kind, Value(kind == Status::error ? "error" : status), count);
}

void Outcome::Record::unreferenced() noexcept {
  const size_t size = sizeof(Record) + count * sizeof(Value);
  std::destroy_n(&status + 1, count);
  std::destroy_at(this);
  Pool::release(this, size);
}

Outcome::Outcome(std::string_view status, Args values) {
  if (status == "canceled") return;
  const Status kind = status == "data"    ? Status::data
                      : status == "error" ? Status::error
                                          : Status::other;
  record_ = Ref<Record>::adopt(makeRecord(kind, values.size(), status));
  std::uninitialized_copy(values.begin(), values.end(), &record_->status + 1);
}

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
