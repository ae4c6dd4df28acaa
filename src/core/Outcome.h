#pragma once

// An outcome: how something ended. Status first ("data", "error" and a few others), then the
// values; or the marker of a cancel, which has neither. Outcomes are immutable and shared, so
// copying one costs nothing.
//
//   return Outcome::data(title, count);
//   return Outcome::error("There is no such album.");

#include "core/Value.h"

namespace talvo {

class [[nodiscard]] Outcome {
 public:
  /// ("data", values...).
  template <class... T>
  static Outcome data(T&&... values) {
    return Outcome(Status::data, Value(std::forward<T>(values))...);
  }
  /// ("error", message, values...).
  template <class... T>
  static Outcome error(std::string_view message, T&&... values) {
    return Outcome(Status::error, Value(message), Value(std::forward<T>(values))...);
  }
  static Outcome canceled() noexcept { return Outcome(); }
  /// The status "canceled" makes a cancel, whatever the values.
  Outcome(std::string_view status, Args values);

  bool isData() const noexcept { return record_ && record_->kind == Status::data; }
  bool isError() const noexcept { return record_ && record_->kind == Status::error; }
  bool isCanceled() const noexcept { return !record_; }

  /// Empty for a cancel.
  std::string_view status() const noexcept { return record_ ? record_->status.text() : ""; }
  Args values() const noexcept { return record_ ? record_->values() : Args(); }
  /// The status, then the values; nothing for a cancel.
  Args statusAndValues() const noexcept {
    return record_ ? Args(&record_->status, record_->count + 1) : Args();
  }
  /// One of the values, from 0; absent past the end.
  const Value& operator[](size_t index) const noexcept { return values()[index]; }
  /// The first value as text: an error's message.
  std::string message() const { return (*this)[0].toText(); }

  /// The values, where only throwing helps, as in a transaction: an error becomes an Error with its
  /// message, a cancel the cancel error.
  Args valuesOrThrow() const;

  /// Equal status and plainly equal values.
  bool operator==(const Outcome& other) const noexcept;
  /// Whether both share one record.
  bool isSame(const Outcome& other) const noexcept { return record_ == other.record_; }

  /// For messages: the status and the values, separated by commas; "canceled" for a cancel.
  std::string toText() const;

 private:
  enum class Status : uint8_t { other, data, error };
  struct Record final : Counted {
    Record(Status kind, Value status, size_t count) noexcept
        : kind(kind), count(static_cast<uint32_t>(count)), status(std::move(status)) {}
    void unreferenced() noexcept override;
    Args values() const noexcept { return {&status + 1, count}; }
    Status kind;
    uint32_t count;
    Value status;  // the values follow it
  };
  template <std::same_as<Value>... V>
  explicit Outcome(Status kind, V&&... values)
      : record_(Ref<Record>::adopt(makeRecord(kind, sizeof...(V)))) {
    [[maybe_unused]] Value* last = &record_->status;
    (new (++last) Value(std::move(values)), ...);
  }
  /// Room for a record with its status; the values are still to be made behind it.
  static Record* makeRecord(Status kind, size_t count, std::string_view status = {});
  Outcome() noexcept = default;
  Ref<Record> record_;
};

}  // namespace talvo
