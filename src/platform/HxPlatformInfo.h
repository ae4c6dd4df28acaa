#pragma once

// Where the program runs: platform, device and build. The host fills this in before any thread
// starts and provides it to the process; what it leaves out is false or absent.

#include <optional>
#include <string>

#include "core/Table.h"

namespace talvo {

struct HxPlatformInfo {
  /// What the process was given.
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
  /// The app's name for the HTTP user agent.
  std::optional<std::string> userAgentAppName;
  std::optional<std::string> deviceManufacturer;
  std::optional<std::string> deviceModel;
  std::optional<std::string> osVersion;
  /// The source branch that the build came from.
  std::optional<std::string> branchName = "master";

  // Names for reports and for the service; "Unknown" when no fact tells.

  std::string getOS() const;
  std::string getAppDeviceClass() const;
  std::string getDeviceModel() const;
  std::string getBuildTarget() const;

  /// Every fact under its name (a text's begins with "get"), as reports list them.
  Table toTable() const;
};

}  // namespace talvo
