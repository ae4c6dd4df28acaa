#include "models/OpenItem.h"

#include "catalog/CatalogDocuments.h"
#include "documents/Document.h"
#include "runtime/HxZString.h"

namespace talvo {

namespace {

using HxZString::fromZString;

constexpr const char* kDeleted = "deleted";

AnyBehavior isDeletedB(Catalog& catalog, std::string_view type, std::string_view id) {
  return AnyBehavior(catalog.docStore().docValueB(type, id))
      ->skipErrorsB()
      ->mapB([](const Table& document) { return Document::isDeleted(document); });
}

/// Resolves with `outcome`, or with `deletion` if the document was deleted.
AnyPromise unlessDeletedP(Ref<Catalog> catalog, std::string type, std::string id, Outcome outcome,
                          Outcome deletion) {
  const Outcome found = co_await settled(CatalogDocuments::documentP(*catalog, type, id));
  const bool isDeleted = found.isData() && Document::isDeleted(found[0].table());
  co_return isDeleted ? deletion : outcome;
}

}  // namespace

OpenItem OpenItem::photo(const Ref<Catalog>& catalog, std::string_view assetId) {
  return {
      catalog, Document::kAsset, assetId,
      fromZString(
          "$$$/Deleted/Photo/Message=This photo was deleted, so it can't be changed any more.")};
}
OpenItem OpenItem::album(const Ref<Catalog>& catalog, std::string_view albumId) {
  return {
      catalog, Document::kAlbum, albumId,
      fromZString(
          "$$$/Deleted/Album/Message=This album was deleted, so it can't be changed any more.")};
}

OpenItem::OpenItem(const Ref<Catalog>& catalog, std::string_view type, std::string_view id,
                   std::string deletedMessage)
    : catalog_(catalog),
      type_(type),
      id_(id),
      deletedMessage_(std::move(deletedMessage)),
      isDeleted_(isDeletedB(*catalog, type, id)) {}

AnyBehavior OpenItem::untilDeletedB(const Value& present, const Value& afterwards) const {
  return LkReactive::argTupleB({isDeleted_->relayB(), present}, /*autoClose=*/true)
      ->closingMapB([afterwards](const Value& isDeleted, const Value& now) {
        return isDeleted == true ? afterwards : now;
      });
}

Outcome OpenItem::deletion() const { return Outcome::error(kDeleted, deletedMessage_); }

AnyPromise OpenItem::checkedP(const Outcome& outcome, Replaced replaced) const {
  // A catalog that has closed meanwhile, such as after signing out, can't be asked.
  if (catalog_->hasBeenOrWillBeClosed() || (outcome.isData() && replaced == Replaced::failures))
    return LkPromises::resolvedPromiseP(outcome);
  return unlessDeletedP(catalog_, type_, id_, outcome, deletion());
}

bool OpenItem::isDeletion(const Outcome& outcome) {
  return outcome.isError() && outcome.message() == kDeleted;
}

PendingError OpenItem::errorFor(const Outcome& outcome, const PendingError& otherwise) {
  if (!isDeletion(outcome)) return otherwise;
  return {.title = fromZString("$$$/Deleted/Title=Deleted"), .message = outcome[1].toText()};
}

}  // namespace talvo
