/*
 * Reads who belongs to a catalog and asks the service to change it. Behaviors follow the catalog
 * document in the local document store, while the lists of users that decide about a removal are
 * requested from the service. A public function checks its arguments at once and throws; the
 * coroutine behind it then compares the owner's id with this device's user and fails through its
 * promise. The owner's id comes from the catalog document, if need be after a sync, and is
 * remembered in the catalog's State. Leaving takes a longer path, because local data may be
 * deleted only after the service has let the user go.
 */
#include "catalog/ZuCatUsers.h"

#include "accounts/ServiceAnswer.h"
#include "accounts/ZuCatalogUrls.h"
#include "catalog/CatalogDocuments.h"
#include "catalog/ZuCatSyncStatus.h"
#include "catalog/ZuCatalogList.h"
#include "core/HxArguments_uuid.h"
#include "core/LkTableUtils.h"
#include "documents/CatalogFields.h"
#include "documents/UserFields.h"
#include "reactive/SharedBehavior.h"
#include "util/LkIdGenerator.h"
#include "util/LkJsonEncoder.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using LkStringUtils::trim;

struct State {
  SharedBehavior<Value> users;
  // Empty until somebody asks. Then it holds the running or successful lookup, which later callers
  // share.
  Promise<std::string> ownerId;
  // Set by the first call of watchCatalogOwnerUserStatus and not reset, so that the watch starts
  // once.
  bool isOwnerWatched = false;
  Ref<ZuUser> owner;  // whose profile is kept up to date
};

/// Sends a change to the service. If the service refuses, fails with its error code and
/// description.
Promise<void> changeP(Catalog& catalog, Table change) {
  // `settled` turns a failure into a value, so that the error can be examined here instead of
  // ending the coroutine.
  const ServiceAnswer answer =
      co_await settled(ZuCatalogList::postP(catalog.zuUser(), catalog.getCatalogId(), change));
  if (answer.isData()) co_return;
  const ServiceError error = answer.serviceError();
  // Awaiting a failed outcome ends the coroutine with that failure. The line below is therefore
  // reached only if the error has no code, and then fails with false.
  if (error.code) co_await Outcome("error", Values{*error.code, error.description});
  co_await Outcome("error", Value(false));
}

// Also serves as a marker: readOwnerIdAfterSyncP compares messages with it to tell a missing owner
// from other failures.
constexpr const char* kNoOwner = "owner/id missing from catalog data";

/// Returns the user's id from the address of the owner's account. Absent for anything else.
Value ownerIdIn(const Value& address) {
  constexpr std::string_view kPrefix = CatalogFields::kAccount;
  std::string_view id = address.isText() ? address.text() : "";
  // The prefix may be absent: a bare UUID is accepted too. Whatever remains has to be a UUID, or
  // else the result is absent.
  if (id.starts_with(kPrefix)) id.remove_prefix(kPrefix.size());
  return HxArguments_uuid::isUuid(id) ? Value(id) : Value();
}

// Fails with kNoOwner if the document names no usable owner. Failures to get the document pass
// through unchanged.
Promise<std::string> readOwnerIdP(Catalog& catalog) {
  const Table info = co_await ZuCatUsers::catalogInfoP(catalog);
  const Value id = ownerIdIn(CatalogFields::owner.in(info));
  if (!id.isText()) co_return Outcome::error(kNoOwner);
  co_return id.toText();
}

// Syncs only if the document was read but lacks the owner. Any other failure is returned as it is.
Promise<std::string> readOwnerIdAfterSyncP(Catalog& catalog) {
  const Outcome known = co_await settled(readOwnerIdP(catalog));
  if (!known.isError() || known.message() != kNoOwner) co_return known;
  // The behavior gets its value as soon as the catalog document arrives, so the wait can end long
  // before all photos are synced. It applies the same ownerIdIn as readOwnerIdP, so both agree on
  // what counts as an owner.
  const Outcome synced = co_await settled(
      ZuCatSyncStatus::syncUntilKnownP(catalog, ZuCatUsers::catalogOwnerIdB(catalog)));
  // The catalog may have been closed during the sync and must then not be read again. The caller
  // gets the first failure, kNoOwner, instead.
  if (!synced.isData() || catalog.hasBeenOrWillBeClosed()) co_return known;
  co_return readOwnerIdP(catalog);
}

/// Resolves with whether the text is the id or the e-mail address of this device's user.
Promise<bool> isOwnAddressP(Catalog& catalog, const std::string& text) {
  // The lambda keeps copies of the text and the id, because the profile may arrive after the
  // caller's string is gone.
  return catalog.zuUser().userInfoP()->mapDataP([text, id = catalog.zuUserId()](Value user) {
    const Table profile = user.tableOrEmpty();
    return text == id || trim(UserFields::email.in(profile).value_or("")) == trim(text);
  });
}

// The check comes before the request, so someone who isn't the owner sends no change. The lookup
// may itself start a sync.
Promise<void> inviteP(Catalog& catalog, Table change) {
  if (co_await ZuCatUsers::catalogOwnerIdP(catalog) != catalog.zuUserId())
    co_await Outcome::error(
        "ZuUserMethods:inviteUserP Only the catalog owner can invite other users");
  co_await changeP(catalog, change);
}

// Of the four cases, two go on: the owner removes somebody else, or a member removes themselves.
// The owner can't leave, and a member can't remove others.
Promise<void> removeP(Catalog& catalog, std::string email) {
  const bool isOwner = co_await ZuCatUsers::catalogOwnerIdP(catalog) == catalog.zuUserId();
  const bool isOwn = co_await isOwnAddressP(catalog, email);
  if (isOwner && isOwn)
    co_await Outcome::error(
        "ZuUserMethods:removeUserP The catalog owner cannot be removed from the catalog");
  if (!isOwner && !isOwn)
    co_await Outcome::error(
        "ZuUserMethods:removeUserP Only the catalog owner can remove other users");
  co_await ZuCatUsers::removeUserP_knownNonOwner(catalog, email);
}

/// Asks the service to remove the user with this e-mail address. Fails with "UserNotPresent" if the
/// catalog has no such user.
Promise<void> removeAddressP(Catalog& catalog, std::string email) {
  // Uses the service's list, since the one from the last sync may lack somebody who was invited
  // just now. `email` must already be trimmed, because only the listed addresses are trimmed in
  // the comparison.
  const Table users = co_await ZuCatUsers::catalogUsersP(catalog);
  const bool isPresent = std::ranges::any_of(users.items(), [&](const Value& user) {
    const Value address = LkTableUtils::derefOpt(user, "email");
    return address.isText() && trim(address.text()) == email;
  });
  if (!isPresent) co_await Outcome::error("UserNotPresent");
  // The sign decides: "-mailto:" removes an address, and "+mailto:" in inviteUsersP adds one.
  co_await changeP(catalog, {{"users", Table::list({"-mailto:" + email})}});
}

/// Lets the user of this device leave the catalog.
Promise<void> leaveP(Catalog& catalog, std::string email) {
  // A failure is only kept here, because the list requested next decides whether it matters.
  const Outcome removed = co_await settled(removeAddressP(catalog, email));
  // Asks the service once more who is a member. If the response to the removal was lost, the user
  // may have left all the same. If it came late, the user may have been invited again since, and
  // have added photos.
  const ServiceAnswer users = co_await settled(ZuCatUsers::catalogUsersP(catalog));
  const bool isOut = users.isMissing() || users.serviceError().code == ServiceError::kNoAccess;
  // If the user is still a member, or this can't be told, the removal's own outcome counts: a
  // failure ends here and leaves local data alone. After a successful removal the code goes on,
  // even if the second request failed.
  if (!isOut) co_await removed;
  // Only now that the service has agreed. Otherwise, data that wasn't uploaded would be lost.
  if (!users.isData())
    co_await ZuCatalogList::deleteLocalUnlessNeededP(catalog, ZuCatalogList::Ending::left);
  // Also reached if the user is listed again after a successful removal. Local data then stays,
  // and only the list of catalogs is reloaded.
  ZuCatalogList::requestSharedCatalogReload(catalog.zuUser());
}

// Removing oneself also has to clean up this device; removing anybody else is just a request.
Promise<void> removeNonOwnerP(Catalog& catalog, std::string email) {
  if (co_await isOwnAddressP(catalog, email)) co_return co_await leaveP(catalog, email);
  co_await removeAddressP(catalog, email);
}

Promise<void> renameP(Catalog& catalog, std::string name) {
  if (trim(name).empty())
    co_await Outcome::error("ZuCatalogService:renameCatalogP name must be a non-empty string");
  const Outcome owner = co_await settled(ZuCatUsers::catalogOwnerIdP(catalog));
  // A failed lookup counts as not being the owner, so the caller gets this message and not the
  // reason for the failure.
  if (!owner.isData() || owner[0] != catalog.zuUserId())
    co_await Outcome::error(
        "ZuCatalogService:renameCatalogP only catalog owners can rename their catalogs");
  co_await ZuCatalogList::postP(catalog.zuUser(), catalog.getCatalogId(), {{"name", name}});
}

}  // namespace

Behavior<Value> ZuCatUsers::catalogUsersB(Catalog& catalog) {
  return catalog.state<State>().users.get([&] {
    return catalog.docStore().fieldB(Document::kCatalog, catalog.getCatalogId(), "catalogUsers");
  });
}

Promise<Table> ZuCatUsers::catalogUsersP(Catalog& catalog) {
  return ZuCatalogList::catalogUsersP(catalog.zuUser(), catalog.getCatalogId());
}

Promise<Table> ZuCatUsers::catalogInfoP(Catalog& catalog) {
  return CatalogDocuments::documentP(catalog, Document::kCatalog, catalog.getCatalogId());
}

// The owner.

Promise<std::string> ZuCatUsers::catalogOwnerIdP(Catalog& catalog) {
  // A reference to the field in State, so that the assignment below stores the new lookup. As it
  // is stored while still running, two calls at the same time share one lookup and one sync. After
  // a failure, the next call tries again.
  Promise<std::string>& known = catalog.state<State>().ownerId;
  // The result is kept, unless the lookup failed.
  if (known && (!known->isResolved() || known->outcome().isData())) return known;
  known = readOwnerIdAfterSyncP(catalog)->runUntilDoneP();
  return known;
}

Behavior<std::optional<std::string>> ZuCatUsers::catalogOwnerIdB(Catalog& catalog) {
  return catalog.docStore()
      .fieldValueB(Document::kCatalog, catalog.getCatalogId(), CatalogFields::owner.path())
      ->mapB(&ownerIdIn);
}

Promise<Ref<ZuUser>> ZuCatUsers::catalogOwnerUserP(Catalog& catalog) {
  return catalogOwnerIdP(catalog)->mapDataP([](std::string owner) { return ZuUser::make(owner); });
}

Behavior<std::optional<Ref<ZuUser>>> ZuCatUsers::catalogOwnerUserB(Catalog& catalog) {
  return catalogOwnerIdB(catalog)->mapB(
      [](Value id) { return id.isText() ? std::optional(ZuUser::make(id.text())) : std::nullopt; });
}

void ZuCatUsers::watchCatalogOwnerUserStatus(Catalog& catalog) {
  // The flag is set before the lookup starts, so a second call returns even while the first is
  // still waiting.
  if (std::exchange(catalog.state<State>().isOwnerWatched, true)) return;
  catalogOwnerUserP(catalog)
      ->mapDataP([&catalog](Ref<ZuUser> owner) {
        if (owner->id() == catalog.zuUserId()) return;
        ZuCatalogList::startWatchingForCatalogUpdates(*owner, 0);
        // Reached only if the owner is somebody else.
        catalog.state<State>().owner = owner;
      })
      ->runAttachedTo(&catalog);
}

// Members.

Running<void> ZuCatUsers::inviteUsersP(Catalog& catalog, const Table& emails, bool notify) {
  if (emails.length() == 0)
    throw Error("ZuCatalogService:inviteUsersP emails must be a non-empty table");
  Table users;
  for (const Value& email : emails.items()) users.append("+mailto:" + trim(email.text()));
  Table change{{"users", users}};
  // Sent only to silence the service; without this field it notifies people.
  if (!notify) change.set("suppress_notification", true);
  return inviteP(catalog, change);
}

Running<void> ZuCatUsers::inviteUserP(Catalog& catalog, std::string_view email) {
  if (trim(email).empty())
    throw Error("ZuCatalogService:inviteUserP email must be a non-empty string");
  return inviteUsersP(catalog, Table::list({email}), /*notify=*/true);
}

Running<void> ZuCatUsers::removeUserP(Catalog& catalog, std::string_view email) {
  if (trim(email).empty())
    throw Error("ZuCatalogService:removeUserP email must be a non-empty string");
  // The coroutine gets its own string, since the caller's view may not outlive the first wait.
  return removeP(catalog, std::string(email));
}
Running<void> ZuCatUsers::removeUserP_knownNonOwner(Catalog& catalog, std::string_view email) {
  // Trimmed here because removeAddressP compares the address exactly.
  return removeNonOwnerP(catalog, trim(email));
}
Running<void> ZuCatUsers::renameCatalogP(Catalog& catalog, std::string_view name) {
  return renameP(catalog, std::string(name));
}

Running<void> ZuCatUsers::copyAssetToCatalogP(Catalog& catalog, std::string_view assetId,
                                              std::string_view targetCatalogId) {
  using LkIdGenerator::uuidInLowercaseHex;
  const std::string source =
      ZuCatalogUrls::catalogUrl(catalog.getCatalogId()) + "/assets/" + std::string(Uuid(assetId));
  // New ids for the asset and its revision: copying the same photo twice gives two separate
  // assets. The body only links to the source, so this device uploads no image data.
  const std::string copy = ZuCatalogUrls::catalogUrl(Uuid(targetCatalogId)) + "/assets/" +
                           uuidInLowercaseHex() + "/revisions/" + uuidInLowercaseHex();
  return catalog.zuUser()
      .putP(copy, LkJsonEncoder::encodeZuUploadJson(Table{{"asset_href", source}}),
            {.requestHeaders = {{"Content-Type", "application/json"},
                                {"Accept", "application/json"}}})
      ->mapDataP([] { return true; });
}

}  // namespace talvo
