#pragma once

#include "core/Outcome.h"

namespace talvo {

/// The path of a folder among the caches, for files that are soon taken from there. What has lain
/// in it for a day is removed: nobody came for it.
Outcome folderForADay(const char* name);

}  // namespace talvo
