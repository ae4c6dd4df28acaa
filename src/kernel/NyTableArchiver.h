#pragma once

// The text form of any plain value, which ends with a line feed. A table is written as in
// core/LkTableArchiving.h, any other value as it is written within a table. The configuration files
// can hold these texts as values.

#include <string>

#include "core/Value.h"

namespace talvo {

/// Converts a value to text. Raises an Error for functions, objects and absent values, for tables
/// that contain a function or an object, and for tables that contain the same table twice.
std::string NyTableArchiver(const Value& value);

}  // namespace talvo
