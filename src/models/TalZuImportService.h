#pragma once

// Models and functions for importing photos.

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::TalZuImportService {

/// Returns a model with the events that start an import. Its value is an empty table.
Ref<HxModel> makeImportModel(const Ref<Catalog>& catalog);

/// The value's fields, both absent while nothing is imported:
///   importStatusString  "3 of 40"
///   importProgress      from 0 to 1
Ref<HxModel> makeImportStatusModel();
/// The value of `makeImportStatusModel`.
Behavior<Table> importStatusB();

/// Starts the automatic import of new photos on a phone, if the user has chosen this library for
/// it. Waits until the first sync of the library has ended.
void startAutoImportIfPossible(Catalog& catalog);
/// Cancels all imports into the library, except photos that the host has passed as bytes.
void cancelImports(const std::string& catalogId);

/// Tells a user about files that were not imported because the user had signed out, or lost access
/// to the library: now, and whenever it happens, until the returned behaviour closes.
Behavior<Value> reportSkippedFilesB(const std::string& userId);

/// Returns the import worker. The handle belongs to the calling thread and lasts as long as it.
HxWorkerThread& importWorker();

}  // namespace talvo::TalZuImportService
