/*
 * Collects facts about the computer from /sys, /proc and the user database, and leaves absent what
 * it can't find. The device's name is kept in a file in the data folder instead, so it stays the
 * same when the host is renamed.
 */
#include "platform/linux/LinuxDevice.h"

#include <pwd.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <set>

namespace talvo {

namespace {

std::optional<std::string> firstLine(const std::filesystem::path& path) {
  std::string line;
  std::getline(std::ifstream(path), line);
  return line.empty() ? std::nullopt : std::optional(line);
}

std::string deviceName(const std::filesystem::path& file) {
  if (auto known = firstLine(file)) return *known;
  // The last byte stays zero, because gethostname may cut off a long name without ending it.
  char host[256] = "";
  gethostname(host, sizeof host - 1);
  std::string name = *host ? host : "Linux";
  std::ofstream(file) << name << '\n';
  return name;
}

std::optional<std::string> macAddress() {
  namespace fs = std::filesystem;
  std::error_code ignored;
  // Sorted, since folders are listed in no fixed order and the first usable address wins.
  std::set<fs::path> interfaces;
  for (auto& entry : fs::directory_iterator("/sys/class/net", ignored))
    interfaces.insert(entry.path());
  for (auto& interface : interfaces) {
    auto address = firstLine(interface / "address");
    // The loopback interface has only zeros, which identify nothing.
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

}  // namespace

LkDeviceUtils findDevice(const std::string& dataFolder) {
  passwd* user = getpwuid(getuid());
  return {.deviceName = deviceName(dataFolder + "/DeviceName"),
          .macAddress = macAddress(),
          .deviceModel = firstLine("/sys/class/dmi/id/product_name"),
          .cpuType = cpuType(),
          .userName = user ? std::optional<std::string>(user->pw_name) : std::nullopt};
}

}  // namespace talvo
