#pragma once

// How much disk space has to stay free.

#include <cstdint>

namespace talvo::HxZuPurgeSettings {

/// Returns the minimum of free disk space, in bytes. With less, nothing is imported and no original
/// is downloaded. Outside of distribution builds, the preference
/// "HxZuPurgeSettings_minimumSpaceOverride" replaces the minimum; it's in MiB.
uint64_t minimumFreeSpace();
/// Returns the free disk space, in bytes, below which the app deletes files that the service has.
constexpr uint64_t purgeThreshold() { return uint64_t{2000} << 20; }

}  // namespace talvo::HxZuPurgeSettings
