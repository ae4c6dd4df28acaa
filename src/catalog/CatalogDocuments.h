#pragma once

// Reading and editing single documents of a catalog.

#include "catalog/ZuCatalogService.h"

namespace talvo::CatalogDocuments {

/// Empty when there is none.
Promise<Table> documentP(Catalog& catalog, std::string_view type, std::string_view id);

/// Raises an Error for a wrong id: the service would never take that document, nor whatever waits
/// behind it.
Running<void> editP(Catalog& catalog, std::string_view type, std::string_view id,
                    const Table& overlay);
/// The same edit in a list for `applyOverlaysP`.
Table editOf(std::string_view type, std::string_view id, const Table& overlay);
/// How many of these one write may carry out.
inline constexpr size_t kMostInOneWrite = 100;
/// Carries out any number of them; the first write that fails ends it.
Running<void> editAllP(Catalog& catalog, Table edits);

}  // namespace talvo::CatalogDocuments
