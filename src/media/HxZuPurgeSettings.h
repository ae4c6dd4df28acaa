#pragma once

// How much of the device's disk stays free.

#include <cstdint>

namespace talvo::HxZuPurgeSettings {

/// In bytes. With less, nothing is imported, nor are originals downloaded. Outside of distribution
/// builds the preference "HxZuPurgeSettings_minimumSpaceOverride" sets another, in MiB.
uint64_t minimumFreeSpace();
/// With less, files that the service has are deleted.
constexpr uint64_t purgeThreshold() { return uint64_t{2000} << 20; }

}  // namespace talvo::HxZuPurgeSettings
