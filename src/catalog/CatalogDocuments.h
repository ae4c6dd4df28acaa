#pragma once

// Reading and editing the documents of an open catalog.

#include "catalog/ZuCatalogService.h"

namespace talvo::CatalogDocuments {

/// Empty when there is none.
Promise<Table> documentP(Catalog& catalog, std::string_view type, std::string_view id);

/// Raises an Error for a wrong id: the service would never take that document, nor whatever waits
/// behind it.
Running<void> editP(Catalog& catalog, std::string_view type, std::string_view id,
                    const Table& overlay);
/// One edit of many photos, in one write.
Running<void> editPhotosP(Catalog& catalog, const Table& photoIds, const Table& overlay);

/// An edit as part of a list for `applyOverlaysP`.
Table editOf(std::string_view type, std::string_view id, const Table& overlay);
/// How many of these one write may carry out.
inline constexpr size_t kMostInOneWrite = 1000;
/// Carries out any number of them; the first write that fails ends it.
Running<void> editAllP(Catalog& catalog, Table edits);

}  // namespace talvo::CatalogDocuments
