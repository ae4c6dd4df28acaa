#pragma once

// Correcting when photos were taken. The first date that a photo had is kept beside the new one.
// When it fails, no photo has changed, unless there are more than a thousand.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatDateCorrection {

/// Gives all photos one date. Raises an Error for an empty one.
Running<void> correctCaptureDateP(Catalog& catalog, const Table& photoIds,
                                  std::string_view captureDate);

/// Moves all photos as the clock moves from the old date to the new one: by the same days, hours
/// and minutes, in whatever zone the device is. Photos without a readable date stay as they are;
/// with the old date "0000-00-00T00:00:00" all get the new one.
Running<void> correctCaptureDateForTrackP(Catalog& catalog, const Table& photoIds,
                                          std::string_view oldCaptureDate,
                                          std::string_view newCaptureDate);

}  // namespace talvo::ZuCatDateCorrection
