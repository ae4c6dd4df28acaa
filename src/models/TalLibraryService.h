#pragma once

// The model of a library, which has all its screens as sub-models.

#include "bridge/HxModel.h"

namespace talvo::TalLibraryService {

/// Returns the library's model. OpenLibrary.h describes its value. Raises an Error if nobody is
/// signed in.
Ref<HxModel> makeCatalogModel(const std::string& libraryId);

}  // namespace talvo::TalLibraryService
