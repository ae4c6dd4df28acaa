#pragma once

// For self-tests: photos for a library, and workers that do nothing.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatalogTestUtils {

/// Imports generated photos, one after the other. `photos` is how many, or a list with a record for
/// each, which may have a `fileName` and a `captureDate`. The files of one call differ. A second
/// call makes the same files again, so a library that has them gets no new photos.
Running<void> importPhotosP(Catalog& catalog, Value photos);

/// Returns a replacement for the module HxWorkerThread, for testing a script without its workers:
///
///   local HxWorkerThread = ZuCatalogTestUtils.makeWorkerThreadMock {"HxEchoWorker"}
///
/// Its `make` returns a real worker for the modules in the list. For others it returns one that
/// accepts all requests and does nothing.
Table makeWorkerThreadMock(const Table& allowed);

}  // namespace talvo::ZuCatalogTestUtils
