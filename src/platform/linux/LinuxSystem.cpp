#include "platform/linux/LinuxSystem.h"

#include <sys/random.h>
#include <sys/utsname.h>

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <fstream>

#include "core/Error.h"

namespace talvo {

namespace {

std::string environment(const char* name) {
  const char* value = std::getenv(name);
  return value ? value : "";
}

std::optional<std::string> firstLineOf(const char* path) {
  std::ifstream file(path);
  std::string line;
  if (!std::getline(file, line) || line.empty()) return std::nullopt;
  return line;
}

/// "de-DE" for "de_DE.UTF-8@euro".
std::string localeIdFrom(std::string setting) {
  setting.resize(std::min(setting.size(), setting.find_first_of(".@")));
  if (setting.empty() || setting == "C" || setting == "POSIX") return "en-US";
  std::ranges::replace(setting, '_', '-');
  return setting;
}

}  // namespace

HxPlatformInfo linuxPlatformInfo() {
  HxPlatformInfo info;
  info.isDesktop = true;
#ifdef NDEBUG
  info.isRelease = true;
#else
  info.isDebug = true;
#endif
  info.deviceManufacturer = firstLineOf("/sys/class/dmi/id/sys_vendor");
  info.deviceModel = firstLineOf("/sys/class/dmi/id/product_name");
  utsname system;
  if (uname(&system) == 0) info.osVersion = system.release;
  // A build server says which branch it has checked out.
  if (std::getenv("JENKINS_HOME")) {
    const char* branch = std::getenv("GIT_BRANCH");
    info.branchName = branch ? std::optional<std::string>(branch) : std::nullopt;
  }
  return info;
}

LinuxLocalization::LinuxLocalization() {
  std::string setting;
  for (const char* name : {"LC_ALL", "LC_MESSAGES", "LANG"})
    if (setting.empty()) setting = environment(name);
  localeId_ = localeIdFrom(setting);
}

std::chrono::seconds LinuxTimeZone::offsetAt(std::chrono::sys_seconds moment) const {
  tzset();  // notices when the system's setting has changed
  time_t time = moment.time_since_epoch().count();
  tm clock;
  return std::chrono::seconds(localtime_r(&time, &clock) ? clock.tm_gmtoff : 0);
}

void LinuxRandomness::fill(std::span<std::byte> bytes) {
  // One call gives at most 256 bytes.
  while (!bytes.empty()) {
    size_t size = std::min<size_t>(bytes.size(), 256);
    if (getentropy(bytes.data(), size) != 0) throw Error("The system gives no random bytes");
    bytes = bytes.subspan(size);
  }
}

}  // namespace talvo
