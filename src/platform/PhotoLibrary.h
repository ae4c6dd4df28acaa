#pragma once

// The photo library of a phone: a folder on this host. A device without one isn't given any.

#include <string>

namespace talvo {

struct PhotoLibrary {
  std::string folder;
};

}  // namespace talvo
