#pragma once

// A library for the newer album screens, which open nothing else.

#include "bridge/HxModel.h"

namespace talvo::DwLibrary {

/// Its value is that of OpenLibrary.h. Raises an Error when nobody is signed in.
Ref<HxModel> makeLibraryModel(const std::string& libraryId);

}  // namespace talvo::DwLibrary
