#include "core/Outcome.h"

#include <algorithm>
#include <memory>

namespace talvo {

Outcome::Record* Outcome::makeRecord(Status kind, std::string_view status, size_t count) {
  return new (Pool::allocate(sizeof(Record) + count * sizeof(Value))) Record(kind, status, count);
}

Outcome::Record::~Record() { std::destroy_n(&status + 1, count); }

void Outcome::Record::unreferenced() noexcept {
  size_t size = sizeof(Record) + count * sizeof(Value);
  std::destroy_at(this);
  Pool::release(this, size);
}

Outcome::Outcome(std::string_view status, Args values)
    : record_(Ref<Record>::adopt(makeRecord(status == "data"    ? Status::data
                                            : status == "error" ? Status::error
                                                                : Status::other,
                                            status, values.size()))) {
  std::uninitialized_copy(values.begin(), values.end(), &record_->status + 1);
}

Outcome::Outcome(Status kind, std::string_view status, Value* values, size_t count)
    : record_(Ref<Record>::adopt(makeRecord(kind, status, count))) {
  std::uninitialized_move_n(values, count, &record_->status + 1);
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
