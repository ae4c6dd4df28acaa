#pragma once

// What Linux tells of the machine and of its user's settings, and its chance.

#include "platform/HxAppMemoryUsage.h"
#include "platform/HxLocalizationUtils.h"
#include "platform/HxPlatformInfo.h"
#include "platform/LkDeviceUtils.h"
#include "platform/Randomness.h"
#include "platform/TimeZone.h"

namespace talvo {

/// A desktop with the machine's maker and model where the firmware gives them. The program adds
/// what it knows of itself: its name, version and build.
HxPlatformInfo linuxPlatformInfo();

/// The device keeps the name that its computer had at the first start, with a number that tells it
/// from others of that name. It is written down in the app's data folder, where the user may choose
/// another.
LkDeviceUtils linuxDevice(const std::string& dataFolder);

/// From the environment: LC_ALL, LC_MESSAGES or LANG.
class LinuxLocalization final : public HxLocalizationUtils {
 public:
  LinuxLocalization();
  std::string getLocaleId() const override { return localeId_; }

 private:
  std::string localeId_;
};

/// From TZ or the system's setting.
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
