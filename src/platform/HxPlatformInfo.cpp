/*
 * Turns the flags that the host has set into names for reports, and gathers all the information in
 * one table. The functions for the system, device class and build target pass an ordered list of
 * flags to one helper, which takes the first that is true. The order of each list therefore
 * decides the name when several flags are set. Nothing here changes the struct.
 */
#include "platform/HxPlatformInfo.h"

#include "core/Universe.h"

namespace talvo {

namespace {

struct Name {
  // A pointer to a member, so that a list can name a flag without having an object; firstOf
  // applies it to the one it is given.
  bool HxPlatformInfo::*flag;
  const char* name;
};

/// Returns the name of the first flag that is true; "Unknown" if there is none.
std::string firstOf(const HxPlatformInfo& info, std::initializer_list<Name> names) {
  for (const Name& name : names)
    if (info.*name.flag) return name.name;
  return "Unknown";
}

}  // namespace

const HxPlatformInfo& HxPlatformInfo::current() {
  return Universe::current().process().platform<HxPlatformInfo>();
}

std::string HxPlatformInfo::getOS() const {
  // The specific Windows flags must stay before isWindows. With isWindows and isWin7 both set, the
  // result is "Windows 7"; in the opposite order it would be "Windows".
  return firstOf(*this, {{&HxPlatformInfo::isiOS, "iOS"},
                         {&HxPlatformInfo::isAndroid, "Android"},
                         {&HxPlatformInfo::isMac, "MacOSX"},
                         {&HxPlatformInfo::isWin7, "Windows 7"},
                         {&HxPlatformInfo::isWinRT, "Windows RT"},
                         {&HxPlatformInfo::isWindows, "Windows"}});
}

std::string HxPlatformInfo::getAppDeviceClass() const {
  return firstOf(*this, {{&HxPlatformInfo::isTablet, "tablet"},
                         {&HxPlatformInfo::isPhone, "phone"},
                         {&HxPlatformInfo::isMac, "mac"},
                         {&HxPlatformInfo::isDesktop, "desktop"}});
}

std::string HxPlatformInfo::getDeviceModel() const {
  // These flags win over the host's text: with isiPad set and the model "Slate 3", the result is
  // "iPad".
  if (isiPhone) return "iPhone";
  if (isiPad) return "iPad";
  return deviceModel.value_or("Unknown");
}

std::string HxPlatformInfo::getBuildTarget() const {
  return firstOf(*this, {{&HxPlatformInfo::isDebug, "Debug"},
                         {&HxPlatformInfo::isProfile, "Profile"},
                         {&HxPlatformInfo::isProduction, "Production"},
                         {&HxPlatformInfo::isRelease, "Release"}});
}

// The last four entries come from the functions above, so they hold "Unknown" where a fact is
// missing. The optional texts are absent instead: without osVersion, "getOSVersion" has no value.
Table HxPlatformInfo::toTable() const {
  auto ifGiven = [](const std::optional<std::string>& text) {
    return text ? Value(*text) : Value();
  };
  return {{"isiOS", isiOS},
          {"isiPhone", isiPhone},
          {"isiPad", isiPad},
          {"isHighDPIDevice", isHighDPIDevice},
          {"isMac", isMac},
          {"isCocoa", isCocoa},
          {"isWindows", isWindows},
          {"isWin7", isWin7},
          {"isWinRT", isWinRT},
          {"isAndroid", isAndroid},
          {"isMaelstra", isMaelstra},
          {"isPhone", isPhone},
          {"isTablet", isTablet},
          {"isDesktop", isDesktop},
          {"isConstrainedMemoryDevice", isConstrainedMemoryDevice},
          {"isDebug", isDebug},
          {"isProfile", isProfile},
          {"isProduction", isProduction},
          {"isRelease", isRelease},
          {"folderSeparator", folderSeparator},
          {"getBuild", ifGiven(build)},
          {"getAppVersion", ifGiven(appVersion)},
          {"getAppName", ifGiven(appName)},
          {"getAppIdentifier", ifGiven(appIdentifier)},
          {"getUserAgentAppName", ifGiven(userAgentAppName)},
          {"getDeviceManufacturer", ifGiven(deviceManufacturer)},
          {"getOSVersion", ifGiven(osVersion)},
          {"getBranchName", ifGiven(branchName)},
          {"getOS", getOS()},
          {"getAppDeviceClass", getAppDeviceClass()},
          {"getDeviceModel", getDeviceModel()},
          {"getBuildTarget", getBuildTarget()}};
}

}  // namespace talvo
