#pragma once

// Keeps shots until they are imported: photos that arrive as bytes, for example from the app's own
// camera. There may be no other copy of them. Each shot is stored in a file of its library, so it
// survives a failed import, a sign-out and the end of the app. Shots that are left are imported
// when their user signs in, when the app starts, and with the next automatic import.

#include <vector>

#include "core/Outcome.h"
#include "import/ImportItem.h"

namespace talvo::CameraShots {

/// Stores the shot's bytes, path, album and time in a file. Returns the path of this file, or an
/// error if it can't be written.
Outcome keep(std::string_view catalogId, std::string_view userId, const ImportItem& shot);
/// Returns the shot that is stored in the file at this path. Raises an Error if the file can't be
/// read.
ImportItem read(const std::string& path);

/// The shots that are kept for one library, as the paths of their files.
struct Kept {
  std::string catalogId;
  std::vector<std::string> paths;
};
/// Returns the shots of a user, by library. Leaves out those whose folder can't be read now.
std::vector<Kept> keptFor(std::string_view userId);

}  // namespace talvo::CameraShots
