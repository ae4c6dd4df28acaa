#pragma once

// Automatic import of new photos from the phone's photo library. They go into the one library that
// the user has chosen for that.

#include "runtime/workers/HxWorkerThread.h"
#include "sync/Wompa.h"

namespace talvo::TalAutoImport {

using Wompa::getAutoImportCatalogForUser;
using Wompa::getAutoImportCatalogForUserB;
using Wompa::setAutoImportCatalogForUser;

/// Starts the automatic import if the user has chosen this library for it. If it is running
/// already, it continues.
void startAutoImportIfPossible(std::string_view userId, std::string_view catalogId,
                               HxWorkerThread& importWorker);

}  // namespace talvo::TalAutoImport
