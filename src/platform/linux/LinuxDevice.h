#pragma once

// Which device this is, as Linux tells.

#include "platform/LkDeviceUtils.h"

namespace talvo {

/// The device keeps the name that its computer had at the first start; it is written down in the
/// app's data folder, where the user may also choose another.
LkDeviceUtils findDevice(const std::string& dataFolder);

}  // namespace talvo
