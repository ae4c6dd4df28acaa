#pragma once

// The unknown value: one for each thread, standing for a value that has not arrived yet. It is
// neither absent nor false. Behaviours whose first real value is still being fetched start with it.

#include "core/Value.h"

namespace talvo::HxUnknown {

const Value& value();
bool isUnknown(const Value& value) noexcept;
inline bool isKnown(const Value& value) noexcept { return !isUnknown(value); }

/// A field of a value that may be unknown: any field of the unknown value is unknown again.
const Value& field(const Value& value, std::string_view key);

}  // namespace talvo::HxUnknown
