#pragma once

// A library, as the host opens it, with all its screens as sub-models.

#include "bridge/HxModel.h"

namespace talvo::TalLibraryService {

/// Its value is that of OpenLibrary.h. Raises an Error when nobody is signed in.
Ref<HxModel> makeCatalogModel(const std::string& libraryId);

}  // namespace talvo::TalLibraryService
