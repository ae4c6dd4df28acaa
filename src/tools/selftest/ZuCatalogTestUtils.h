#pragma once

// Photos for self-tests that need a library with something in it.

#include "catalog/ZuCatalogService.h"
#include "reactive/Coroutine.h"

namespace talvo::ZuCatalogTestUtils {

/// Adds photos, one after the other: so many, or one for each record of a list, which may give
/// `fileName` and `captureDate`. Each has other bytes.
Running<void> importPhotosP(Ref<Catalog> catalog, Value photos);

}  // namespace talvo::ZuCatalogTestUtils
