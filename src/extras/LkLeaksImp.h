#pragma once

// Counts the live objects of a kind, and says on the console when they become ever more, and where
// most of them were made. For a developer who suspects a class: call this in its constructor.
//
//   LkLeaksImp::registerObject("AlbumModel", this);

#include <string_view>

#include "core/Ref.h"

namespace talvo::LkLeaksImp {

/// Reports at 150 objects of the kind, and whenever there are a tenth more.
void registerObject(std::string_view kind, const Object* object);

}  // namespace talvo::LkLeaksImp
