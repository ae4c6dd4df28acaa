#pragma once

// Corrects the capture dates of photos. A photo's first date is kept beside the new one. If a
// correction fails, no photo has changed.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatDateCorrection {

/// Gives all photos the same capture date. Fails if the date can't be read. Raises an Error if it
/// is empty.
Running<void> correctCaptureDateP(Catalog& catalog, const Table& photoIds,
                                  std::string_view captureDate);

/// Moves the capture dates of all photos by the time from the old to the new date, independent of
/// the device's time zone. Photos without a readable date stay as they are. If the old date can't
/// be read, all photos get the new one. Fails if the new date can't be read. Raises an Error if one
/// is empty.
Running<void> correctCaptureDateForTrackP(Catalog& catalog, const Table& photoIds,
                                          std::string_view oldCaptureDate,
                                          std::string_view newCaptureDate);

}  // namespace talvo::ZuCatDateCorrection
