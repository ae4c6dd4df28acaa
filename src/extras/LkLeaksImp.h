#pragma once

// For developers who suspect that a class leaks: counts its live objects. If their number keeps
// growing, this prints it on the console, and where most of them were created. Call it in the
// constructor of the class:
//
//   LkLeaksImp::registerObject("AlbumModel", this);

#include <string_view>

#include "core/Ref.h"

namespace talvo::LkLeaksImp {

/// Counts an object. Prints a report at about 150 live objects of this kind, and whenever there are
/// another ten percent more.
void registerObject(std::string_view kind, const Object* object);

}  // namespace talvo::LkLeaksImp
