#pragma once

// Automatic import: of a user's libraries, the one that the user has chosen takes in whatever is
// new in the phone's photo library.

#include "runtime/workers/HxWorkerThread.h"
#include "sync/Wompa.h"

namespace talvo::TalAutoImport {

using Wompa::getAutoImportCatalogForUser;
using Wompa::getAutoImportCatalogForUserB;
using Wompa::setAutoImportCatalogForUser;

/// Begins, if this is the library. One that runs already goes on.
void startAutoImportIfPossible(std::string_view userId, std::string_view catalogId,
                               HxWorkerThread& importWorker);

}  // namespace talvo::TalAutoImport
