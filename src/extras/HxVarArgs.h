#pragma once

// Functions over as many values as there are.

#include "core/Call.h"

namespace talvo::HxVarArgs {

/// What the function gives for each value: the first result, or an absent value where there is
/// none; for the last value all results.
Values map(const Function& function, Args values);
/// function(function(initial, a), b) and so on.
Value foldl(const Function& function, Value initial, Args values);
/// The first value for which the function gives something true; nothing if there is none.
std::optional<Value> findFirst(const Function& function, Args values);

}  // namespace talvo::HxVarArgs
