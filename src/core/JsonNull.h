#pragma once

// JSON's null as a value: neither absent nor false, so that a document can tell "no field" from
// "a field that holds null".

#include "core/Value.h"

namespace talvo::JsonNull {

const Value& value();
bool isNull(const Value& value) noexcept;

}  // namespace talvo::JsonNull
