#include "media/HxZuPurgeSettings.h"

#include "core/Universe.h"
#include "util/LkPrefs.h"

uint64_t talvo::HxZuPurgeSettings::minimumFreeSpace() {
  constexpr double kMebibyte = 1 << 20;
  double minimum = 500;
  if (!Universe::current().process().distribution()) {
    const Value chosen = LkPrefs::get("HxZuPurgeSettings_minimumSpaceOverride");
    if (chosen.isNumber() && chosen.number() >= 0) minimum = chosen.number();
  }
  return static_cast<uint64_t>(minimum * kMebibyte);
}
