#pragma once

// The photo library of a phone, which is a folder on this platform. A device without a photo
// library provides no such object.

#include <string>

namespace talvo {

struct PhotoLibrary {
  std::string folder;
};

}  // namespace talvo
