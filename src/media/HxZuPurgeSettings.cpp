/*
 * Answers from the preferences and the disk at the time of each call and keeps nothing itself.
 */
#include "media/HxZuPurgeSettings.h"

#include "core/Universe.h"
#include "util/LkFileUtils.h"
#include "util/LkPrefs.h"

namespace talvo {

uint64_t HxZuPurgeSettings::minimumFreeSpace() {
  constexpr double kMebibyte = 1 << 20;
  double minimum = 500;
  if (!Universe::current().process().distribution()) {
    const Value chosen = LkPrefs::get("HxZuPurgeSettings_minimumSpaceOverride");
    // A negative number or another type leaves the 500 MiB in place. Fractions count: 0.5 gives
    // 524,288 bytes.
    if (chosen.isNumber() && chosen.number() >= 0) minimum = chosen.number();
  }
  return static_cast<uint64_t>(minimum * kMebibyte);
}

// Anything but true means no.
bool HxZuPurgeSettings::keepsOriginals() { return LkPrefs::get("DownloadOriginals") == true; }

Promise<double> HxZuPurgeSettings::freeSpaceP(Ref<LkDataCache> cache) {
  const auto space = LkFileUtils::checkFreeSpaceAtPath(co_await cache->pathP());
  if (!space) co_return Outcome::error("The free space of the disk can't be told");
  co_return static_cast<double>(space->free);
}

}  // namespace talvo
