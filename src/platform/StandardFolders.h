#pragma once

// Where the app's folders lie on this device. The host fills this in before any thread starts and
// provides it to the process; code asks util/LkPathUtils.h.

#include <map>
#include <string>

namespace talvo {

struct StandardFolders {
  /// Absolute paths by key. The app's own folders exist.
  std::map<std::string, std::string, std::less<>> paths;
};

}  // namespace talvo
