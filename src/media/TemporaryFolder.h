#pragma once

#include "core/Outcome.h"

namespace talvo {

/// Returns the path of a folder for files that another program or the next step of the app will
/// soon pick up. There is a new one each day, in the folder `name` of the caches folder. Deletes
/// those from before yesterday. Returns an error if the folder can't be created.
Outcome temporaryFolder(const char* name);

/// Deletes all temporary folders with this name.
void removeTemporaryFolders(const char* name);

}  // namespace talvo
