#pragma once

// A field of a document, named and typed once:
//
//   inline constexpr Field<std::string_view> captureDate{"captureDate"};
//   inline constexpr Field<std::string_view> original{"_localOnly", "originalFilePath"};
//
//   if (auto date = captureDate.in(document)) ...
//
// Other members and older releases write documents too: a value of another type counts as none.

#include <optional>

#include "core/Call.h"

namespace talvo {

template <class T>
struct Field {
  const char* name;
  const char* inner = nullptr;

  std::optional<T> in(const Table& document) const {
    const Value* value = &document[name];
    if (inner) value = value->isTable() ? &value->table()[inner] : &Args::kAbsent;
    if (!Parameter<T>::fits(*value)) return std::nullopt;
    return Parameter<T>::read(*value);
  }
};

}  // namespace talvo
