#include "platform/linux/LinuxSystem.h"

#include <pwd.h>
#include <sys/random.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <set>

#include "platform/linux/LinuxFiles.h"

namespace talvo {

namespace {

std::string environment(const char* name) {
  const char* value = std::getenv(name);
  return value ? value : "";
}

std::optional<std::string> firstLineOf(const std::filesystem::path& path) {
  std::ifstream file(path);
  std::string line;
  if (!std::getline(file, line) || line.empty()) return std::nullopt;
  return line;
}

/// Returns the device's name, and creates it at the first start. Photos store this name to remember
/// where they were imported. So it must be unique, and it is written to the disk before it is used.
std::string deviceName(const std::string& folder) {
  std::string path = folder + "/DeviceName";
  if (auto known = firstLineOf(path)) return *known;
  char host[256] = "";
  gethostname(host, sizeof host - 1);
  std::string name = *host ? host : "Linux";
  try {
    uint32_t number;
    LinuxRandomness().fill(std::as_writable_bytes(std::span(&number, 1)));
    std::string unique = name + "-" + std::to_string(100000 + number % 900000);
    LinuxFiles files("", {folder});
    auto draft = files.makeDraft(folder);
    draft->write(unique + "\n");
    draft->sync();
    if (!draft->publish(path)) {
      (void)files.read(path);  // throws if the disk can't be read now
      files.remove(path);      // the file is empty
      draft->publish(path);
    }
    files.syncFolder(folder);
    return unique;
  } catch (const DiskError&) {
    return name;
  }
}

std::optional<std::string> macAddress() {
  namespace fs = std::filesystem;
  std::error_code ignored;
  std::set<fs::path> interfaces;
  for (auto& entry : fs::directory_iterator("/sys/class/net", ignored))
    interfaces.insert(entry.path());
  for (auto& interface : interfaces) {
    auto address = firstLineOf(interface / "address");
    if (address && address->find_first_not_of("0:") != std::string::npos) return address;
  }
  return std::nullopt;
}

std::optional<std::string> cpuType() {
  std::ifstream facts("/proc/cpuinfo");
  for (std::string line; std::getline(facts, line);)
    if (line.starts_with("model name")) return line.substr(line.find(": ") + 2);
  return std::nullopt;
}

/// Reads two fields from the kernel, which are in lines such as "VmHWM:      5124 kB".
HxAppMemoryUsage::Usage memoryUsage(std::string_view virtualField, std::string_view realField) {
  HxAppMemoryUsage::Usage usage;
  std::ifstream facts("/proc/self/status");
  for (std::string line; std::getline(facts, line);) {
    const size_t colon = std::min(line.find(':'), line.size());
    const std::string_view field(line.data(), colon);
    if (field != virtualField && field != realField) continue;
    const double bytes = 1024 * std::strtod(line.c_str() + colon + 1, nullptr);
    (field == realField ? usage.realMemory : usage.virtualMemory) = bytes;
  }
  return usage;
}

/// Converts a setting such as "de_DE.UTF-8@euro" to "de-DE".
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
  // On a build server, this variable contains the branch.
  if (std::getenv("JENKINS_HOME")) {
    const char* branch = std::getenv("GIT_BRANCH");
    info.branchName = branch ? std::optional<std::string>(branch) : std::nullopt;
  }
  return info;
}

LkDeviceUtils linuxDevice(const std::string& dataFolder) {
  passwd* user = getpwuid(getuid());
  return {.deviceName = deviceName(dataFolder),
          .macAddress = macAddress(),
          .deviceModel = linuxPlatformInfo().deviceModel,
          .cpuType = cpuType(),
          .userName = user ? std::optional<std::string>(user->pw_name) : std::nullopt};
}

LinuxLocalization::LinuxLocalization() {
  std::string setting;
  for (const char* name : {"LC_ALL", "LC_MESSAGES", "LANG"})
    if (setting.empty()) setting = environment(name);
  localeId_ = localeIdFrom(setting);
}

std::chrono::seconds LinuxTimeZone::offsetAt(std::chrono::sys_seconds moment) const {
  tzset();  // reads the system's setting again, if it has changed
  time_t time = moment.time_since_epoch().count();
  tm clock;
  return std::chrono::seconds(localtime_r(&time, &clock) ? clock.tm_gmtoff : 0);
}

HxAppMemoryUsage::Usage LinuxMemoryUsage::getCurrentUsage() const {
  return memoryUsage("VmSize", "VmRSS");
}
HxAppMemoryUsage::Usage LinuxMemoryUsage::getPeakUsage() const {
  return memoryUsage("VmPeak", "VmHWM");
}

void LinuxRandomness::fill(std::span<std::byte> bytes) {
  // One call returns at most 256 bytes.
  while (!bytes.empty()) {
    size_t size = std::min<size_t>(bytes.size(), 256);
    if (getentropy(bytes.data(), size) != 0) throw Error("The system gives no random bytes");
    bytes = bytes.subspan(size);
  }
}

}  // namespace talvo
