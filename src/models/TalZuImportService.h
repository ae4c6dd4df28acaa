#pragma once

// Importing, as screens see it.

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::TalZuImportService {

/// Its value is an empty table.
Ref<HxModel> makeImportModel(const Ref<Catalog>& catalog);

/// The value's fields, both absent while nothing is imported:
///   importStatusString  "3 of 40"
///   importProgress      from 0 to 1
Ref<HxModel> makeImportStatusModel();
/// The value alone.
Behavior<Table> importStatusB();

/// Takes in what is new on a phone, if the user has chosen this library for that.
void startAutoImportIfPossible(Catalog& catalog);
/// Ends all imports into the library.
void cancelImports(const std::string& catalogId);

/// The import worker, for the thread's life.
HxWorkerThread& importWorker();

}  // namespace talvo::TalZuImportService
