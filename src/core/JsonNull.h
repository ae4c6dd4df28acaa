#pragma once

// JSON's null as a value. It is neither absent nor false, so a document can distinguish a missing
// field from a field that holds null.

#include "core/Value.h"

namespace talvo::JsonNull {

const Value& value();
bool isNull(const Value& value) noexcept;

}  // namespace talvo::JsonNull
