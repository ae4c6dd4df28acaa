#include "models/OpenItem.h"

#include "accounts/ZuAccountService.h"
#include "catalog/CatalogDocuments.h"
#include "documents/Document.h"
#include "models/OpenLibrary.h"
#include "models/PhotoChanges.h"
#include "runtime/HxZString.h"

namespace talvo {

namespace {

using HxZString::fromZString;

constexpr const char* kDeleted = "deleted";
constexpr const char* kClosed = "closed";

Outcome closing() { return Outcome::error(kClosed, closedText()); }

Behavior<std::optional<bool>> isDeletedB(Catalog& catalog, std::string_view type,
                                         std::string_view id) {
  if (catalog.hasBeenOrWillBeClosed()) return LkReactive::constantB(Value());
  return catalog.docStore().docValueB(type, id)->skipErrorsB()->mapB(
      [](const Table& document) { return Document::isDeleted(document); });
}

/// Resolves with `outcome`, or with `deletion` if the document was deleted.
AnyPromise unlessDeletedP(Catalog& catalog, std::string type, std::string id, Outcome outcome,
                          Outcome deletion) {
  const Outcome found = co_await settled(CatalogDocuments::documentP(catalog, type, id));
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

Behavior<Value> OpenItem::untilDeletedB(const Value& present, const Value& afterwards) const {
  const Behavior<std::optional<bool>, Value> both(
      LkReactive::argTupleB({isDeleted_->relayB(), present}, /*autoClose=*/true));
  return both->closingMapB([afterwards](const Value& isDeleted, const Value& now) {
    return isDeleted == true ? afterwards : now;
  });
}

Outcome OpenItem::deletion() const { return Outcome::error(kDeleted, deletedMessage_); }

std::optional<Outcome> OpenItem::refusalNow() const {
  if (catalog_->hasBeenOrWillBeClosed()) return closing();
  if (isDeleted_->valueNow() == true) return deletion();
  return {};
}

AnyPromise OpenItem::checkedP(const Outcome& outcome, Replaced replaced) const {
  if (outcome.isData() && replaced == Replaced::failures)
    return LkPromises::resolvedPromiseP(outcome);
  if (catalog_->hasBeenOrWillBeClosed()) return checkClosedP(*catalog_, outcome);
  return unlessDeletedP(*catalog_, type_, id_, outcome, deletion());
}

AnyPromise OpenItem::checkClosedP(const Catalog& catalog, const Outcome& outcome) {
  if (outcome.isData() || !catalog.hasBeenOrWillBeClosed())
    return LkPromises::resolvedPromiseP(outcome);
  // If somebody else has signed in meanwhile, the failure doesn't concern them.
  const auto user = ZuAccountService::getCurrentUserId();
  if (user && *user != catalog.zuUserId()) return LkPromises::canceledPromiseP();
  return LkPromises::resolvedPromiseP(closing());
}

bool OpenItem::isDeletion(const Outcome& outcome) {
  return outcome.isError() && outcome.message() == kDeleted;
}
bool OpenItem::isClosing(const Outcome& outcome) {
  return outcome.isError() && outcome.message() == kClosed;
}

PendingError OpenItem::errorFor(const Outcome& outcome, const PendingError& otherwise) {
  if (isDeletion(outcome))
    return {.title = fromZString("$$$/Deleted/Title=Deleted"), .message = outcome[1].toText()};
  if (isClosing(outcome)) return {.title = otherwise.title, .message = outcome[1].toText()};
  // Files and databases both report it so.
  if (outcome.message().ends_with("disk is full"))
    return {.title = fromZString(
                "$$$/Tumblevane/ImportStoppedLowDiskSpace/Title=Not enough local storage"),
            .message = PhotoChanges::saveError().message};
  return otherwise;
}

}  // namespace talvo
