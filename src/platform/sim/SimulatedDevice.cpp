#include "platform/sim/SimulatedDevice.h"

#include <cstdlib>

#include "platform/linux/LinuxSystem.h"

namespace talvo::sim {

std::chrono::seconds SimulatedTimeZone::offsetAt(std::chrono::sys_seconds moment) const {
  // Changing the environment is safe here, since the simulated world has only one real thread.
  setenv("TZ", name.c_str(), true);
  return LinuxTimeZone().offsetAt(moment);
}

void SimulatedReachability::set(std::string status) {
  status_ = std::move(status);
  networkChanged();
}

}  // namespace talvo::sim
