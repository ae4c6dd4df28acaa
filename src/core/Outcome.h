#pragma once

// An outcome says how an operation ended. It has a status ("data", "error" or another text) and
// values; the outcome of a canceled operation has neither. Outcomes are immutable and share their
// contents, so they are cheap to copy.
//
//   return Outcome::data(title, count);
//   return Outcome::error("There is no such album.");

#include "core/Value.h"

namespace talvo {

class [[nodiscard]] Outcome {
 public:
  /// Makes an outcome with the status "data".
  template <class... T>
  static Outcome data(T&&... values) {
    return Outcome(Status::data, Value(std::forward<T>(values))...);
  }
  /// Makes an outcome with the status "error". Its first value is the message.
  template <class... T>
  static Outcome error(std::string_view message, T&&... values) {
    return Outcome(Status::error, Value(message), Value(std::forward<T>(values))...);
  }
  static Outcome canceled() noexcept { return Outcome(); }
  /// Makes an outcome with any status. For the status "canceled", the values are ignored.
  Outcome(std::string_view status, Args values);

  bool isData() const noexcept { return record_ && record_->kind == Status::data; }
  bool isError() const noexcept { return record_ && record_->kind == Status::error; }
  bool isCanceled() const noexcept { return !record_; }

  /// The status; empty for a canceled outcome.
  std::string_view status() const noexcept { return record_ ? record_->status.text() : ""; }
  Args values() const noexcept { return record_ ? record_->values() : Args(); }
  /// The status followed by the values; empty for a canceled outcome.
  Args statusAndValues() const noexcept {
    return record_ ? Args(&record_->status, record_->count + 1) : Args();
  }
  /// Returns the value at this index, counted from 0. Returns an absent value past the end.
  const Value& operator[](size_t index) const noexcept { return values()[index]; }
  /// Returns the first value as text. For an "error" outcome, that is the error message.
  std::string message() const { return (*this)[0].toText(); }

  /// Returns the values. Throws an Error with the message for an "error" outcome, and a CancelError
  /// for a canceled one. For code that can only report failure by throwing, such as a transaction.
  Args valuesOrThrow() const;

  /// Whether the statuses are equal, and each pair of values compares equal with ==.
  bool operator==(const Outcome& other) const noexcept;
  /// Whether both are copies of one outcome.
  bool isSame(const Outcome& other) const noexcept { return record_ == other.record_; }

  /// Returns the status and the values, separated by commas; "canceled" for a canceled outcome.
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
    Value status;  // the values are stored directly after it
  };
  template <std::same_as<Value>... V>
  explicit Outcome(Status kind, V&&... values)
      : record_(Ref<Record>::adopt(makeRecord(kind, sizeof...(V)))) {
    [[maybe_unused]] Value* last = &record_->status;
    (new (++last) Value(std::move(values)), ...);
  }
  /// Allocates a record and sets its status. The caller then constructs the values behind it.
  static Record* makeRecord(Status kind, size_t count, std::string_view status = {});
  Outcome() noexcept = default;
  Ref<Record> record_;
};

}  // namespace talvo
