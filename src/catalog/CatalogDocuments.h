#pragma once

// Reads and edits the documents of an open catalog.

#include "catalog/ZuCatalogService.h"
#include "docstore/Field.h"

namespace talvo::CatalogDocuments {

/// Resolves with the document. If there is none, the table only has `_docId` and `_docType`. A
/// deleted document has `_deleted`.
Promise<Table> documentP(Catalog& catalog, std::string_view type, std::string_view id);

/// Merges `overlay` into a document, or into a new one if there is no document with this id. Raises
/// an Error for an invalid id, because the service would never accept such a document.
Running<void> editP(Catalog& catalog, std::string_view type, std::string_view id,
                    const Table& overlay);
/// Merges `overlay` into the documents of all these photos, in one write. Raises an Error for an
/// invalid id.
Running<void> editPhotosP(Catalog& catalog, const Table& photoIds, const Table& overlay);

/// Returns the edit of one document, as an element of the list that the store's `applyOverlaysP`
/// takes. Raises an Error for an invalid id.
Table editOf(std::string_view type, std::string_view id, const Table& overlay);
/// Sets a field in an overlay, or marks it to be removed from the document if there is no value.
template <class T>
void setOrRemove(Table& overlay, const Field<T>& field, const std::optional<T>& value) {
  if (value) {
    field.set(overlay, *value);
  } else {
    field.remove(overlay);
  }
}

}  // namespace talvo::CatalogDocuments
