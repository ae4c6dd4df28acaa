#pragma once

// Functions that process any number of values.

#include "core/Call.h"

namespace talvo::HxVarArgs {

/// Calls the function for each value, and returns the results: the first result of each call, and
/// all results of the last one.
Values map(const Function& function, Args values);
/// Returns function(function(initial, a), b) and so on.
Value foldl(const Function& function, Value initial, Args values);
/// Returns the first value for which the function's result is neither false nor absent. Returns
/// std::nullopt if there is none.
std::optional<Value> findFirst(const Function& function, Args values);

}  // namespace talvo::HxVarArgs
