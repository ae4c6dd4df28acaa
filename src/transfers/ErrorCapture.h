#pragma once

// Records what a sync cycle is doing, for the diagnostic log. Each part of the sync writes into a
// record of its own, so that the log shows how far it got before a failure.

#include <map>
#include <string>

#include "core/Table.h"

namespace talvo {

class ErrorCapture final : public Object {
 public:
  void set(std::string_view key, const Value& value) { values_.set(key, value); }
  /// Starts an empty record under this key, which replaces an earlier one.
  Ref<ErrorCapture> begin(std::string_view key) {
    auto inner = make<ErrorCapture>();
    values_.set(key, inner);
    return inner;
  }
  Table toTable() const {
    Table table;
    for (auto [key, value] : values_) {
      auto* inner = value.as<ErrorCapture>();
      table.set(key, inner ? Value(inner->toTable()) : value);
    }
    return table;
  }
  std::string_view className() const noexcept override { return "ErrorCapture"; }

 private:
  Table values_;
};

}  // namespace talvo
