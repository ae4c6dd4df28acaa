#pragma once

// A library, as the host opens it, with all its screens as sub-models.

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::TalLibraryService {

/// The value's fields:
///   catalogName
///   hasAnyAssets      also true while photos come from the service
///   cantAccessReason  "doesNotExist", "noAccess" or "forceUpdate"; absent while it can be used
///   sharedUserCount   how many others have it; absent until the service has told
///
/// While it is open the library is kept in step with the service; and if the user has chosen it for
/// that, it takes in what is new on a phone. Raises an Error when nobody is signed in.
Ref<HxModel> makeCatalogModel(const std::string& libraryId);
/// The same for the newer album screens, which open nothing else.
Ref<HxModel> makeLibraryModel(const std::string& libraryId);

}  // namespace talvo::TalLibraryService
