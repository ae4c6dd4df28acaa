#pragma once

// The locations of the app's folders on this device. The host fills this in and provides it to the
// process before any thread starts. Other code uses util/LkPathUtils.h.

#include <map>
#include <string>

namespace talvo {

struct StandardFolders {
  /// The absolute path for each key that util/LkPathUtils.h lists. The app's own folders exist.
  std::map<std::string, std::string, std::less<>> paths;
};

}  // namespace talvo
