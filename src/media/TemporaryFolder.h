#pragma once

#include "core/Outcome.h"

namespace talvo {

/// Returns the path of a folder in the caches folder, for files that another program or the next
/// step of the app will soon pick up. Deletes files that have been there since before yesterday.
/// Returns an error if the folder can't be created.
Outcome temporaryFolder(const char* name);

}  // namespace talvo
