#pragma once

// How much disk space has to stay free, and whether originals may be purged for it.

#include "reactive/LkPromises.h"
#include "runtime/cache/LkDataCache.h"

namespace talvo::HxZuPurgeSettings {

/// Returns the minimum of free disk space, in bytes. With less, nothing is imported, and
/// ZuOriginalsAgent.h downloads nothing. Outside of distribution builds, the preference
/// "HxZuPurgeSettings_minimumSpaceOverride" replaces the minimum; it's in MiB.
uint64_t minimumFreeSpace();
/// Returns the free disk space, in bytes, below which the app deletes files that the service has.
constexpr uint64_t purgeThreshold() { return uint64_t{2000} << 20; }
/// Whether the user wants to keep all originals on this device.
bool keepsOriginals();
/// Resolves with the free space of the disk that has a catalog's data cache, in bytes. Fails if it
/// isn't known.
Promise<double> freeSpaceP(Ref<LkDataCache> cache);

}  // namespace talvo::HxZuPurgeSettings
