#pragma once

// Information about the machine, the user's settings, and random numbers on Linux.

#include "platform/HxAppMemoryUsage.h"
#include "platform/HxLocalizationUtils.h"
#include "platform/HxPlatformInfo.h"
#include "platform/LkDeviceUtils.h"
#include "platform/Randomness.h"
#include "platform/TimeZone.h"

namespace talvo {

/// Returns information about a desktop, including the manufacturer and model if the firmware
/// provides them. The program adds its own name, version and build.
HxPlatformInfo linuxPlatformInfo();

/// Returns the device's information. The device's name is the computer's name at the first start,
/// with a random number that distinguishes it from devices of the same name. The name is stored in
/// the file "DeviceName" in the app's data folder.
LkDeviceUtils linuxDevice(const std::string& dataFolder);

/// Reads the language from the environment: LC_ALL, LC_MESSAGES or LANG.
class LinuxLocalization final : public HxLocalizationUtils {
 public:
  LinuxLocalization();
  std::string getLocaleId() const override { return localeId_; }

 private:
  std::string localeId_;
};

/// Reads the time zone from the environment variable TZ or the system's settings.
class LinuxTimeZone final : public TimeZone {
 public:
  std::chrono::seconds offsetAt(std::chrono::sys_seconds moment) const override;
};

class LinuxMemoryUsage final : public HxAppMemoryUsage {
 public:
  Usage getCurrentUsage() const override;
  Usage getPeakUsage() const override;
};

class LinuxRandomness final : public Randomness {
 public:
  void fill(std::span<std::byte> bytes) override;
};

}  // namespace talvo
