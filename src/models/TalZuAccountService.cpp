#include "models/TalZuAccountService.h"

#include "accounts/TalZuSetup.h"
#include "accounts/ZuAccountService.h"
#include "accounts/ZuUserSettings.h"
#include "bridge/PendingErrors.h"
#include "catalog/ZuCatalogList.h"
#include "models/TalLibraryInfo.h"
#include "models/TalLocalNotifications.h"
#include "models/TalSettings.h"
#include "models/TalZuImportService.h"
#include "platform/HxPlatformInfo.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "runtime/HxZString.h"
#include "util/LkPrefs.h"
#include "util/LkUndoManager.h"

namespace talvo {

namespace {

using HxZString::fromZString;
using ZuAccountService::currentUser;
using ZuAccountService::neededUser;
using ZuAccountService::ofCurrentUserB;
using User = std::optional<Ref<ZuUser>>;

struct State final : ModuleState {
  static State& current() { return Universe::current().state<State>(); }
  State() {
    TalZuSetup::setupCredentials();
    users = ZuAccountService::currentUserB()->onDataB([this](User user) {
      if (!user) return;
      const std::string before = std::exchange(lastUserId, (*user)->id());
      if (before != lastUserId) {
        if (!before.empty()) forgetOthers();
        if (skippedFiles) skippedFiles->close();
        // This continues after a sign-out, which is when most files are skipped.
        skippedFiles = TalZuImportService::reportSkippedFilesB(lastUserId);
      }
      ZuCatalogList::startWatchingForCatalogUpdates(**user);
    });
  }
  /// Called when another user signs in. Removes the errors that the previous user hasn't seen, and
  /// the changes that this user could undo.
  static void forgetOthers() {
    TalErrors::removeAll();
    TalvoErrors::removeAll();
    if (!LkUndoManager::isTransactionActive()) LkUndoManager::clearStack();
  }
  void releaseObjects() override { users = pushToken = reload = skippedFiles = nullptr; }
  // Each of these follows the current user.
  Behavior<User> users;
  Behavior<User> pushToken;
  Behavior<User> reload;
  Behavior<Value> skippedFiles;  // of the user with this id
  std::string lastUserId;
  Log& log = LkLogging::log("TalZuAccountService");
};

/// Calls `action` for the current user, and for each user who signs in later. Replaces the previous
/// action in the slot.
template <class F>
void forEachUser(Behavior<User>& slot, F action) {
  if (slot) slot->close();
  slot = ZuAccountService::currentUserB()->onDataB([action](User user) {
    if (user) action(**user);
  });
}

/// Registers this device for push messages to the present user, and to later ones.
void registerDeviceToken(const Value& token) {
  State& state = State::current();
  forEachUser(state.pushToken, [&state, token](ZuUser& user) {
    const std::string appId = HxPlatformInfo::current().appIdentifier.value_or("");
    ZuUserSettings::registerDeviceTokenP(user, appId, "production", token)
        ->observeP([&state](const Outcome& outcome) {
          if (outcome.isError()) state.log.error("Error Registering Token: %s", outcome.message());
        })
        ->runUntilDone();
  });
}

Behavior<bool> hasValidLoginB() {
  return ofCurrentUserB(false, [](ZuUser& user) { return user.hasValidConnectionToZuB(); });
}

std::string defaultCatalogKey(const std::string& userId) { return "CurrentCatalogFor" + userId; }

AnyPromise endSessionP(const Ref<ZuUser>& user) {
  ZuCatalogList::stopWatchingForCatalogUpdates(*user);
  return user->logoutP();
}

// Invitations.

AnyPromise acceptInvitationP(const std::string& libraryId) {
  return ZuCatalogList::acceptCatalogInviteP(*neededUser(), libraryId)
      ->observeP(TalErrors::postOnError(
          {.title = fromZString(
               "$$$/Tumblevane/CatalogInvitation/AcceptErrorTitle=Could not accept invitation"),
           .message = fromZString(
               "$$$/Tumblevane/CatalogInvitation/AcceptErrorMessage=There was an error accepting the invitation. Please check your network connection and try again.")}))
      ->runUntilDoneP();
}

Running<void> declineP(Ref<ZuUser> user, std::string libraryId) {
  const auto catalog = Catalog::openDirectly(libraryId, user);
  const Outcome left = co_await settled(TalLibraryInfo::leaveP(*catalog));
  catalog->close();
  co_await left;
  TalLibraryInfo::reloadLists(*user);
}

AnyPromise declineInvitationP(const std::string& libraryId) {
  return declineP(neededUser(), libraryId)
      ->observeP(TalErrors::postOnError(
          {.title = fromZString(
               "$$$/Tumblevane/CatalogInvitation/RejectErrorTitle=Could not reject invitation"),
           .message = fromZString(
               "$$$/Tumblevane/CatalogInvitation/RejectErrorMessage=There was an error rejecting the invitation. Please check your network connection and try again.")}))
      ->runUntilDoneP();
}

Behavior<std::optional<std::string>> ownerNameB(const Ref<ZuUser>& user, const Value& libraryId) {
  const auto nameP =
      ZuCatalogList::catalogUsersP(*user, libraryId.text())->mapDataP([](const Table& users) {
        for (const Value& member : users.items())
          if (member.isTable() && member.table()["role"] == "owner")
            return member.table()["full_name"];
        return Value();
      });
  return LkReactivePromiseBridge::promiseToBehavior(nameP)->skipErrorsB();
}

bool isAccepted(const Value& library) { return library.table()["acceptedInvite"].isTrue(); }

Behavior<std::optional<Table>> acceptedB(ZuUser& user) {
  return ZuCatalogList::catalogsSharedWithUserB(user)->mapB([](Value list) -> Value {
    if (!list.isTable()) return {};
    Table accepted;
    for (const Value& library : list.table().items())
      if (isAccepted(library)) accepted.append(library);
    return accepted;
  });
}

Behavior<std::optional<Table>> invitationsB(ZuUser& user) {
  return ZuCatalogList::catalogsSharedWithUserB(user)->mapSwitchB(
      [user = Ref(&user)](Value list) -> Behavior<std::optional<Table>> {
        if (!list.isTable()) return LkReactive::constantB(Value());
        Table invitations;
        for (const Value& library : list.table().items()) {
          if (isAccepted(library)) continue;
          Table invitation = library.table().copy();
          invitation.set("ownerFullName", ownerNameB(user, invitation["id"]));
          invitations.append(invitation);
        }
        return LkReactive::tableB(invitations);
      });
}

}  // namespace

// Signing out.

Running<Value> TalZuAccountService::logoutP() {
  State& state = State::current();
  const User current = currentUser();
  if (!current) co_return Value();
  const Ref<ZuUser> user = *current;
  LkPrefs::set("login_clearCookiesBeforeNextLogin", true);
  const Outcome outcome = co_await settled(ZuUserSettings::deleteDeviceTokenP(*user));
  if (!outcome.isError() || outcome.message() == "no_token") {
    // This signs the user out on this device even if the identity service can't be reached, or if
    // there are no tokens that it could revoke.
    const Outcome ended = co_await settled(endSessionP(user));
    if (ended.isError()) state.log.error("Error logging out: %s", ended.message());
    co_return "done";
  }
  state.log.error("Error logging out: %s", outcome.message());
  TalErrors::post(
      {.title = fromZString("$$$/Logout/Error/Title=Error Logging Out"),
       .message = fromZString(
           "$$$/Logout/Error/Message=Logout could not be completed. Check your network connection and try again."),
       .type = "toast"});
  co_return outcome;
}

void TalZuAccountService::logoutForRelogin() {
  if (User user = currentUser()) endSessionP(*user)->runUntilDone();
}

void TalZuAccountService::saveDefaultCatalog(std::string_view libraryId) {
  if (auto user = ZuAccountService::getCurrentUserId())
    LkPrefs::set(defaultCatalogKey(*user), libraryId);
}

AnyPromise TalZuAccountService::findCatalogToSwitchToP() {
  User user = currentUser();
  if (!user) return LkPromises::resolvedPromiseP(Outcome::data(Value()));
  return ZuCatalogList::catalogsP(**user)->mapDataP(
      [](Table list) { return list.empty() ? Value() : list[1].table()["id"]; });
}

std::optional<std::string> TalZuAccountService::defaultCatalog() {
  auto user = ZuAccountService::getCurrentUserId();
  const Value id = user ? LkPrefs::get(defaultCatalogKey(*user)) : Value();
  return id.isText() ? std::optional(id.toText()) : std::nullopt;
}

// The models.

Ref<HxModel> TalZuAccountService::appStateModel() {
  State& state = State::current();
  auto model = make<HxModel>(LkReactive::tableB(
      Table{{"currentUserId", ZuAccountService::currentUserIdB()},
            {"hasValidLogin", hasValidLoginB()},
            {"authentication_service", LkPrefs::prefB("authentication_service")},
            {"defaultCatalogId", ofCurrentUserB<std::optional<std::string>>({}, [](ZuUser& user) {
               return LkPrefs::prefB(defaultCatalogKey(user.id()));
             })}}));

  model->onOpen("libraryList", "the user's libraries, and invitations", libraryListModel);
  model->onOpen("localNotifications(libraryId)",
                "the notification that reminds the user to open the app",
                TalLocalNotifications::model);
  model->onOpen("validateCatalogId(libraryId)", "whether the user may open a library",
                [](std::string libraryId) -> AnyPromise {
                  User user = currentUser();
                  if (!user) return LkPromises::resolvedPromiseP(Outcome::data(false, "no_user"));
                  return ZuCatalogList::canAccessP(**user, libraryId);
                });
  model->onOpen("findCatalogToSwitchTo", "returns the id of a library that the user can open",
                findCatalogToSwitchToP);
  model->onOpen("userInfo", "returns the data of the user's account",
                [] { return AnyPromise(neededUser()->userInfoP()); });
  model->onOpen("currentUserAccessToken",
                "returns the access token, for the app's own requests to the service",
                [] { return AnyPromise(ZuAccountService::getCurrentUserAccessTokenP()); });

  model->onEvent("logoutForRelogin", "signs out a user who has to sign in again", logoutForRelogin);
  model->onEvent("registerDeviceToken(token)", "registers this device for push messages",
                 registerDeviceToken);
  model->onEvent("saveDefaultCatalog(libraryId)",
                 "sets the library that the app opens at its start",
                 [](std::string_view libraryId) { saveDefaultCatalog(libraryId); });
  model->onEvent("updateCatalogList", "loads the lists of libraries again",
                 [&state] { forEachUser(state.reload, TalLibraryInfo::reloadLists); });
  return model;
}

Ref<HxModel> TalZuAccountService::libraryListModel() {
  State::current();
  auto model = make<HxModel>(LkReactive::tableB(
      Table{{"hasValidLogin", hasValidLoginB()},
            {"ownedCatalogs", ZuCatalogList::currentUserCatalogsB()},
            {"acceptedSharedCatalogs", ofCurrentUserB<std::optional<Table>>({}, acceptedB)},
            {"invitations", ofCurrentUserB<std::optional<Table>>({}, invitationsB)},
            {"canCreateCatalog", ZuAccountService::currentUserB()->toBooleanB()}}));
  model->onOpen("confirmCanCreateLibrary", "whether somebody is signed in", [] {
    return LkPromises::resolvedPromiseP(Outcome::data(currentUser().has_value()));
  });
  model->onOpen("settings", "the app's settings", TalSettings::mainSettingsModel);
  model->onOpen("catalogInfo(libraryId, name)", "a library's settings: its name and users",
                TalLibraryInfo::catalogInfoModel);
  model->onOpen("createCatalog", "for creating a library", TalLibraryInfo::createCatalogModel);
  model->onOpen("acceptInvitation(libraryId)", "accepts an invitation to a library",
                acceptInvitationP);
  model->onOpen("declineInvitation(libraryId)", "declines an invitation to a library",
                declineInvitationP);
  model->onEvent("updateInvitationsNow", "loads the invitations again", [] {
    if (User user = currentUser()) ZuCatalogList::requestSharedCatalogReload(**user);
  });
  return model;
}

}  // namespace talvo
