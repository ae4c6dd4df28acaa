#pragma once

// A hook for finding leaks: code that creates objects can report each of them here. By default this
// does nothing. To look for a leak, let this function call LkLeaksImp::registerObject for a while,
// which counts the objects.

#include <string_view>

#include "core/Ref.h"

namespace talvo::LkLeaks {

inline void registerObject(std::string_view /*kind*/, const Object* /*object*/) {}

}  // namespace talvo::LkLeaks
