#pragma once

// Automatic import: of a user's libraries, the one that the user has chosen takes in whatever is
// new in the phone's photo library.

#include "accounts/ZuUser.h"

namespace talvo::TalAutoImport {

/// Chooses the library, or none.
void setAutoImportCatalogForUser(std::string_view userId, const std::optional<std::string>& id);
std::optional<std::string> getAutoImportCatalogForUser(std::string_view userId);
Behavior<Value> getAutoImportCatalogForUserB(std::string_view userId);

/// Begins, if this is the library. One that runs already goes on.
void startAutoImportIfPossible(std::string_view userId, std::string_view catalogId,
                               HxWorkerThread& importWorker);

}  // namespace talvo::TalAutoImport
