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
  static Outcome data(const T&... values) {
    return Outcome("data", Args(Values{Value(values)...}));
  }
  /// ("error", message, values...).
  template <class... T>
  static Outcome error(std::string_view message, const T&... values) {
    return Outcome("error", Args(Values{Value(message), Value(values)...}));
  }
  static Outcome canceled() noexcept { return Outcome(); }
  Outcome(std::string_view status, Args values);

  bool isData() const noexcept { return status() == "data"; }
  bool isError() const noexcept { return status() == "error"; }
  bool isCanceled() const noexcept { return !record_; }

  /// Empty for a cancel.
  std::string_view status() const noexcept { return record_ ? record_->status.text() : ""; }
  Args values() const noexcept { return record_ ? record_->values() : Args(); }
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
  struct Record final : Counted {
    static Record* make(std::string_view status, Args values);
    Record(std::string_view status, Args values);
    ~Record() override;
    void operator delete(void* memory) { ::operator delete(memory); }
    Args values() const noexcept { return {reinterpret_cast<const Value*>(this + 1), count}; }
    uint32_t count;
    Value status;
  };
  Outcome() noexcept = default;
  Ref<Record> record_;
};

}  // namespace talvo
