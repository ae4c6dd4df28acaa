#pragma once

// Where code that makes objects tells of each. Nobody listens: whoever suspects a leak has this
// call LkLeaksImp::registerObject for a while, which counts them.

#include <string_view>

#include "core/Ref.h"

namespace talvo::LkLeaks {

inline void registerObject(std::string_view /*kind*/, const Object* /*object*/) {}

}  // namespace talvo::LkLeaks
