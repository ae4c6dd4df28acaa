#pragma once

// What a sync cycle is doing, for the diagnostic log. Those who take part in it write what they
// know into records of their own, so that after a failure one sees how far it got.

#include <map>
#include <string>

#include "core/Table.h"

namespace talvo {

class ErrorCapture final : public Object {
 public:
  void set(std::string_view key, const Value& value) { values_.set(key, value); }
  /// An empty record under that key, in place of an earlier one.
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
