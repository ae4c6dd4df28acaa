/*
 * Looks up the device's information in the current universe's process.
 */
#include "platform/LkDeviceUtils.h"

#include "core/Universe.h"

namespace talvo {

const LkDeviceUtils& LkDeviceUtils::current() {
  return Universe::current().process().platform<LkDeviceUtils>();
}

}  // namespace talvo
