/*
 * Turns reads and edits of catalog documents into calls on the catalog's document store. An edit
 * first passes its ids through `Uuid`, whereas a read uses the id as given.
 */
#include "catalog/CatalogDocuments.h"

#include "core/HxArguments_uuid.h"
#include "documents/Document.h"

namespace talvo {

Promise<Table> CatalogDocuments::documentP(Catalog& catalog, std::string_view type,
                                           std::string_view id) {
  return catalog.docStore().docValueOnceP(type, id)->mapDataP(
      [](Value document) { return document.tableOrEmpty(); });
}

Running<void> CatalogDocuments::editP(Catalog& catalog, std::string_view type, std::string_view id,
                                      const Table& overlay) {
  return catalog.docStore().applyOverlayToDocumentP(editOf(type, id, overlay));
}

Running<void> CatalogDocuments::editPhotosP(Catalog& catalog, const Table& photoIds,
                                            const Table& overlay) {
  // Checks the whole list before the store is called, so one invalid id stops the edit for all
  // photos.
  for (const Value& id : photoIds.items()) (void)Uuid(id.text());  // raises an Error if invalid
  return catalog.docStore().applyOverlayToDocumentP(
      {{"docType", Document::kAsset}, {"docIds", photoIds}, {"overlay", overlay}});
}

Table CatalogDocuments::editOf(std::string_view type, std::string_view id, const Table& overlay) {
  // The edit carries the text of the parsed `Uuid`, not the caller's own spelling.
  return {{"docType", type}, {"docId", Uuid(id).text()}, {"overlay", overlay}};
}

}  // namespace talvo
