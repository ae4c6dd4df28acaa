#pragma once

// A plain value as text, ended by a line feed: a table as core/LkTableArchiving.h writes it, any
// other value as it stands in one. The configuration's reader reads these back.

#include <string>

#include "core/Value.h"

namespace talvo {

/// Raises an Error for functions, objects, absent values, and tables that hold any or aren't a
/// tree.
std::string NyTableArchiver(const Value& value);

}  // namespace talvo
