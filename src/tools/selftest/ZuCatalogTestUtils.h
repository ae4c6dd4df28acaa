#pragma once

// For self-tests: photos for a library, and workers that do nothing.

#include "catalog/ZuCatalogService.h"
#include "reactive/Coroutine.h"

namespace talvo::ZuCatalogTestUtils {

/// Adds photos, one after the other: so many, or one for each record of a list, which may give
/// `fileName` and `captureDate`. Each has other bytes.
Running<void> importPhotosP(Ref<Catalog> catalog, Value photos);

/// Takes the place of the module HxWorkerThread in a script that is tried without its workers:
///
///   local HxWorkerThread = ZuCatalogTestUtils.makeWorkerThreadMock {"HxEchoWorker"}
///
/// Its `make` gives a worker for the modules in the list. For others it gives one that takes all
/// requests, and tells nothing.
Table makeWorkerThreadMock(const Table& allowed);

}  // namespace talvo::ZuCatalogTestUtils
