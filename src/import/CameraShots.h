#pragma once

// Shots that a camera hands over as bytes, which may be all that there is of them. Each lies among
// its library's files until the library has it, so neither a full disk nor a sign-out loses it, nor
// the app's end. What is left is imported when its user signs in, when the app starts, and with the
// next shot or automatic import.

#include <vector>

#include "core/Outcome.h"
#include "import/ImportItem.h"

namespace talvo::CameraShots {

/// Keeps the item's bytes and what is known of them. Gives the path.
Outcome keep(std::string_view catalogId, std::string_view userId, const ImportItem& shot);
/// What is kept at the path. Raises an Error when it can't be read.
ImportItem read(const std::string& path);

/// Those of a user in one library, as far as the disk can tell now.
struct Kept {
  std::string catalogId;
  std::vector<std::string> paths;
};
std::vector<Kept> keptFor(std::string_view userId);

}  // namespace talvo::CameraShots
