#pragma once

// The unknown value, which stands for a value that hasn't arrived yet. It is neither absent nor
// false. A behaviour starts with it while its first real value is still being fetched. Each thread
// has one.

#include "core/Value.h"

namespace talvo::HxUnknown {

const Value& value();
bool isUnknown(const Value& value) noexcept;
inline bool isKnown(const Value& value) noexcept { return !isUnknown(value); }

/// Returns a field of a table. Any field of the unknown value is unknown too. Raises an Error for
/// all other values.
const Value& field(const Value& value, std::string_view key);

}  // namespace talvo::HxUnknown
