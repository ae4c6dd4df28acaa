#pragma once

// Describes the platform, the device and the build. The host fills this in and provides it to the
// process before any thread starts. What the host doesn't set is false or absent.

#include <optional>
#include <string>

#include "core/Table.h"

namespace talvo {

struct HxPlatformInfo {
  /// Returns the information that the host has provided.
  static const HxPlatformInfo& current();

  bool isiOS = false;
  bool isiPhone = false;
  bool isiPad = false;
  bool isHighDPIDevice = false;
  bool isMac = false;
  bool isCocoa = false;
  bool isWindows = false;
  bool isWin7 = false;
  bool isWinRT = false;
  bool isAndroid = false;
  bool isMaelstra = false;
  bool isPhone = false;
  bool isTablet = false;
  bool isDesktop = false;
  bool isConstrainedMemoryDevice = false;
  bool isDebug = false;
  bool isProfile = false;
  bool isProduction = false;
  bool isRelease = false;

  std::string folderSeparator = "/";

  std::optional<std::string> build;
  std::optional<std::string> appVersion;
  std::optional<std::string> appName;
  std::optional<std::string> appIdentifier;
  /// The app's name in the HTTP header User-Agent.
  std::optional<std::string> userAgentAppName;
  std::optional<std::string> deviceManufacturer;
  std::optional<std::string> deviceModel;
  std::optional<std::string> osVersion;
  /// The branch of the source code that was built.
  std::optional<std::string> branchName = "master";

  // Names for reports and for the service; "Unknown" if the information is missing.

  std::string getOS() const;
  std::string getAppDeviceClass() const;
  std::string getDeviceModel() const;
  std::string getBuildTarget() const;

  /// Returns everything in this struct as a table for reports. The keys of the flags and of
  /// `folderSeparator` are their names, such as "isPhone". All other keys begin with "get":
  /// "getBuild" for `build`.
  Table toTable() const;
};

}  // namespace talvo
