#pragma once

// The model of a library for the newer album screens, which need no other model.

#include "bridge/HxModel.h"

namespace talvo::DwLibrary {

/// Returns the library's model. OpenLibrary.h describes its value. Raises an Error if nobody is
/// signed in.
Ref<HxModel> makeLibraryModel(const std::string& libraryId);

}  // namespace talvo::DwLibrary
