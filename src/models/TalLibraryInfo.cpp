/*
 * Builds two screens for the host as tables of sections and rows: one that shows and manages a
 * library, and one that creates a library. For the first, Info opens the catalog and combines its
 * behaviours into a Screen, which screenOf turns into the table, so a change to any input rebuilds
 * the rows. The host's events go to methods of Info, which call the services, post an error if
 * that fails, and reload what has changed. The second screen keeps its invited addresses in a
 * variable until the commit sends them with the name.
 */
#include "models/TalLibraryInfo.h"

#include <algorithm>

#include "accounts/ServiceError.h"
#include "accounts/ZuAccountService.h"
#include "accounts/ZuUserSettings.h"
#include "bridge/PendingErrors.h"
#include "catalog/ZuCatUsers.h"
#include "catalog/ZuCatalogList.h"
#include "core/Contains.h"
#include "core/LkLogging.h"
#include "models/Combine.h"
#include "models/TableView.h"
#include "platform/HxPlatformInfo.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "runtime/HxZString.h"
#include "sync/Wompa.h"
#include "util/LkIdGenerator.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using HxZString::fromZString;
using TableView::section;
using ZuAccountService::neededUser;

constexpr const char* kItalic = "ZorvaClean-It";
constexpr int kLongestName = 1024;

// Used wherever the list of people couldn't be changed: when inviting, when removing, and when a
// library was created but its invitations failed.
PendingError collaboratorsError() {
  return {
      .title = fromZString(
          "$$$/Tumblevane/SettingsPopover/CollaboratorsErrorTitle=Could not update sharing list"),
      .message = fromZString(
          "$$$/Tumblevane/SettingsPopover/CollaboratorsErrorMessage=There was an error updating the list of people you're sharing with.  Please check your network connection, and that you entered a valid email address.")};
}

// The channel and the state go only into the analytics, so the row looks the same on both screens.
Table insertRow(const char* channel, const char* state) {
  return {{"title", fromZString("$$$/CreateCatalog/Sharing/Item/InviteUsers=Invite users")},
          {"action", "inviteUsers"},
          {"isInsertItem", true},
          {"accessory", "disclosure"},
          {"analytics", Table{{"channel", channel}, {"appState", state}}}};
}

// Takes values and not strings, because screenOf passes finished values here while the screen for
// a new library passes behaviours.
Table ownerSection(const Value& name, const Value& email) {
  return section(fromZString("$$$/CatalogInfo/SectionHeader/Owner=Owner"),
                 {Table{{"title", name}, {"subtitle", email}}});
}

/// Returns a callback for `observeP`, which tells the user that something has failed. Whoever has
/// signed in on this device since isn't told: the error names a library of the user before.
auto tellOnError(const Ref<ZuUser>& user, const PendingError& error) {
  return [=, id = user->id()](const Outcome& outcome) {
    // If nobody is signed in now, value_or gives the same id and the error is still shown. If user
    // "a" began the request and "b" is signed in when it fails, nothing is posted.
    if (outcome.isError() && ZuAccountService::getCurrentUserId().value_or(id) == id)
      TalErrors::post(error);
  };
}

// The section with the library's users.

/// Sorts users by name. Users without a name come last, sorted by e-mail address.
bool comesBefore(const Value& left, const Value& right) {
  const Table a = left.table(), b = right.table();
  const bool isNamed = a["full_name"].isText();
  // Exactly one of the two has a name here, so the left one comes first only if it is the one with
  // the name.
  if (isNamed != b["full_name"].isText()) return isNamed;
  // The first field that differs decides: two people with the last name Berg are ordered by first
  // name, then by full name. If all three are equal, the e-mail address below decides. A missing
  // field compares as empty text.
  for (const char* field : {"last_name", "first_name", "full_name"}) {
    if (!isNamed) break;
    if (int order = LkStringUtils::localizedStandardStringCompare(a[field].textOrEmpty(),
                                                                  b[field].textOrEmpty()))
      return order < 0;
  }
  return LkStringUtils::localizedStandardStringCompare(a["email"].textOrEmpty(),
                                                       b["email"].textOrEmpty()) < 0;
}

// One consistent set of everything that the screen shows. screenB fills each field from a
// behaviour, and the functions below read only this, so they need no access to Info.
struct Screen {
  Value name;
  Value isOwner;  ///< absent until it is known who owns the library
  Value ownerName, ownerEmail;
  Value users;  ///< false if the last request has failed
  // The number of people, without the owner, from which no more can be invited.
  double limit;
  // The table of the user's libraries, which tells if this one is the last; not a table until it
  // is known.
  Value owned;
  bool isPurging, isRequested;
};

// The users can be in three states. False gives a single disabled row and no way to invite, a
// table gives a row for each person, and an absent value gives no people yet, though an owner can
// already see the row for inviting.
Table sharingRows(const Screen& now) {
  if (now.users == false)
    return Table::list({Table{
        {"title", fromZString("$$$/CreateCatalog/Sharing/CouldNotConnect=Could not connect")},
        {"title_font", kItalic},
        {"enabled", false}}});
  Table rows;
  if (now.users.isTable()) {
    std::vector<Value> people;
    // The owner has a section of their own, and must not count towards the limit below.
    for (const Value& person : now.users.table().items())
      if (person.table()["role"] != "owner") people.push_back(person);
    // Stable, so that people who compare as equal keep the order in which the service lists them.
    std::ranges::stable_sort(people, comesBefore);
    for (const Value& entry : people) {
      const Table person = entry.table();
      const Value &name = person["full_name"], &email = person["email"];
      // A person can be removed only by the library's owner, and only if there is an address,
      // because removal goes by e-mail. The "email" field is what the removeEmail model reads from
      // the row. Italics mark people who have no name yet or whose role is still "invitee".
      rows.append(Table{
          {"title", name.isText() ? name : fromZString("$$$/CatalogInfo/MissingFullName=Invited")},
          {"subtitle",
           email.isText() ? email : fromZString("$$$/CatalogInfo/MissingEmail=(missing email)")},
          {"email", email},
          {"deleteModel", email.isText() && now.isOwner.isTrue() ? Value("removeEmail") : Value()},
          {"title_font",
           !name.isText() || person["role"] == "invitee" ? Value(kItalic) : Value()}});
    }
  }
  // With a limit of 50, the row for inviting is there for 49 people and gone for 50. While the
  // owner is unknown, it isn't shown either.
  if (now.isOwner.isTrue() && static_cast<double>(rows.length()) < now.limit)
    rows.append(insertRow("Your Library", "Library Info: Sharing With Invite Users Button"));
  return rows;
}

// The other sections.

Table cacheRow(bool isPurging, bool isRequested) {
  const bool isAndroid = HxPlatformInfo::current().isAndroid;
  return {
      {"cellId", "bevelButton"},
      {"title", isPurging ? fromZString("$$$/CatalogInfo/ClearingCacheStatus=Clearing Cache...")
                          : fromZString("$$$/CatalogInfo/ClearCacheButton=Clear Cache")},
      {"event", "clearCache"},
      {"enabled", !isPurging && !isRequested},
      {"confirm",
       Table{
           {"destroy",
            fromZString("$$$/Tumblevane/SettingsPanel/ConfirmPurge/PurgeButton=Clear Cache")},
           {"title",
            isAndroid
                ? fromZString(
                      "$$$/Tumblevane/SettingsPanel/ConfirmPurge/Title=Clear Cache removes Talvo^}s copies of photos/videos on this device. This will help free space. A network connection will be needed to access photos/videos again.")
                : fromZString(
                      "$$$/Tumblevane/SettingsPanel/ConfirmPurge/Title=Clear Cache removes Talvo^}s copies of photos on this device. A network connection will be needed to access them again.^n^nTo protect your data, make sure that Talvo is also installed on your computer and is set to ^{Keep All Originals^}.")}}}};
}

// Chooses one of three events. The last library gets "deleteNotAllowed", which needs no
// confirmation and leaves the screen open under the error. The other two can't be undone, so they
// ask first and then dismiss the screen.
Table endRow(bool isOwner, bool isLast) {
  Table row{{"cellId", "destructiveButton"},
            {"accessibilityLabel",
             fromZString("$$$/CatalogInfo/AccessibilityLabel/Delete=delete this library")},
            {"title", isOwner ? fromZString("$$$/CatalogInfo/DeleteThisLibrary=Delete this Library")
                              : fromZString("$$$/CatalogInfo/LeaveThisLibrary=Leave this Library")},
            {"dismissAfterEvent", !isLast}};
  if (isLast) {
    row.set("event", "deleteNotAllowed");
  } else if (isOwner) {
    row.set("event", "deleteCatalog");
    row.set(
        "confirm",
        Table{
            {"title",
             fromZString(
                 "$$$/Tumblevane/SettingsPanel/ConfirmDelete/Title=Delete library? This action cannot be undone.")},
            {"destroy",
             fromZString("$$$/Tumblevane/SettingsPanel/ConfirmDelete/DeleteButton=Delete")}});
  } else {
    row.set("event", "leaveCatalog");
    row.set(
        "confirm",
        Table{
            {"title",
             fromZString(
                 "$$$/Tumblevane/SettingsPanel/ConfirmLeave/Title=Leave this library? This action cannot be undone.")},
            {"destroy",
             fromZString("$$$/Tumblevane/SettingsPanel/ConfirmLeave/LeaveButton=Leave")}});
  }
  return row;
}

// Gives five sections in a fixed order. The last one stays as an empty section while the owner is
// unknown, so that neither deleting nor leaving is offered too early. Only the owner gets a text
// field for the name; for others it is a plain row.
Table screenOf(const Screen& now) {
  const bool isOwner = now.isOwner.isTrue();
  // Only an owner can have a last library. Until the list is a table this is false, and the row
  // offers the normal deletion.
  const bool isLast = isOwner && now.owned.isTable() && now.owned.table().length() <= 1;
  return {
      {"onViewAppearEvent", "onViewAppear"},
      {"commitEvent", "commit"},
      {"disallowCancel", true},
      {"editingEnabled", true},
      {"sections",
       Table::list(
           {section(fromZString("$$$/CatalogInfo/SectionHeader/Name=Name"),
                    {Table{{"title", now.name},
                           {"maximumCharacters", kLongestName},
                           {"cellId", isOwner ? Value("textField") : Value()}}}),
            ownerSection(now.ownerName, now.ownerEmail),
            Table{{"title", fromZString("$$$/CatalogInfo/SectionHeader/SharingWith=Sharing With")},
                  {"rows", sharingRows(now)}},
            section({}, {cacheRow(now.isPurging, now.isRequested)}),
            now.isOwner.isAbsent() ? section({}, {}) : section({}, {endRow(isOwner, isLast)})})}};
}

/// The state of a library's screen while it is open.
class Info final : public Closeable {
 public:
  Info(const std::string& libraryId, std::string name)
      : user_(neededUser()),
        catalog_(Catalog::openDirectly(libraryId, user_)),
        name_(std::move(name)) {
    // Starts the request at once, without waiting for onViewAppear, which requests the list again.
    load();
  }
  std::string_view className() const noexcept override { return "TalLibraryInfo"; }

  Behavior<Table> screenB() {
    // Follows one property of the owner, and switches over if the owner changes. As long as the
    // owner isn't a ZuUser, the property is absent.
    auto owner = [this](auto follow) {
      return ZuCatUsers::catalogOwnerUserB(*catalog_)->closingMapSwitchB(
          [follow](Value owner) -> Behavior<std::optional<std::string>> {
            if (auto* user = owner.as<ZuUser>()) return follow(*user);
            return LkReactive::constantB(Value());
          });
    };
    // Each behaviour is tied to its field by a member pointer, so the order of this list doesn't
    // matter, but a new field of Screen needs an entry here to get a value.
    return combineB(
        &screenOf, {{&Screen::name, name_},
                    {&Screen::isOwner, isOwnerB()},
                    {&Screen::ownerName, owner([](ZuUser& user) { return user.fullNameB(); })},
                    {&Screen::ownerEmail, owner([](ZuUser& user) { return user.emailB(); })},
                    {&Screen::users, users_},
                    {&Screen::limit,
                     LkReactivePromiseBridge::promiseToBehavior(
                         ZuUserSettings::collaboratorLimitP(*user_)->mapP([](const Outcome& limit) {
                           // Turns a failed request into the data 50, the same number that is used
                           // until the answer arrives. So the limit is a number in every case, and
                           // the screen doesn't fail because of it.
                           return Outcome::data(limit.isData() ? limit[0] : Value(50));
                         }),
                         {50})},
                    {&Screen::owned, ZuCatalogList::catalogsB(*user_)},
                    {&Screen::isPurging, isPurgingB()},
                    {&Screen::isRequested, isRequested_}});
  }

  /// Requests the list of users. Replaces an earlier request.
  void load() {
    // The callback holds the variable and not this object. The old list stays visible while a new
    // one is on its way, since users_ changes only with the outcome.
    ZuCatUsers::catalogUsersP(*catalog_)
        ->whenResolvedDo([users = users_](const Outcome& outcome) {
          // A cancelled request leaves the value alone. Otherwise, replacing a request that is
          // still running would show "Could not connect" for a moment.
          if (!outcome.isCanceled()) users.set(outcome.isData() ? outcome[0] : Value(false));
        })
        ->attachTo(loading_);
  }

  Promise<void> renameP(const std::string& text) {
    const Value before = name_->valueNow();
    // Blank text and an unchanged name count as success without a request for renaming, so the
    // commit can always be sent when the screen closes.
    if (LkStringUtils::trim(text).empty() || before == text) {
      TalLibraryInfo::reloadLists(*user_);
      return Outcome::data(true);
    }
    return ZuCatUsers::renameCatalogP(*catalog_, text)
        ->observeP(tellOnError(
            user_,
            {.title = fromZString(
                 "$$$/Sidebar/CatalogInfo/RenameCatalogErrorTitle=Could not rename library"),
             .message = fromZString(
                 "$$$/Sidebar/CatalogInfo/RenameCatalogErrorMessage=There was an error renaming the library ^1 to ^2. Please check your network connection and try again.",
                 before, text)}))
        ->observeP([self = Ref(this), text](const Outcome& outcome) {
          // The name changes only after the service has accepted it, so after a failure the screen
          // still has the old one. The lists are reloaded in both cases.
          if (outcome.isData()) self->name_.set(text);
          TalLibraryInfo::reloadLists(*self->user_);
        });
  }

  void clearCache() {
    // Set before the purge is requested, so that the button is disabled from the tap on.
    isRequested_.set(true);
    LkLogging::log("TalLibraryInfo")
        .debug("User requested purge for catalog %s", catalog_->getCatalogId());
    Wompa::purgeAllEligible(catalog_->getCatalogId());
  }

  // The error's text is made now, before the request ends, so it has the name that the library had
  // when the user chose to delete it.
  Promise<void> deleteP() {
    return ZuCatalogList::deleteCatalogP(*user_, catalog_->getCatalogId())
        ->observeP(tellOnError(
            user_,
            {.title = fromZString(
                 "$$$/Tumblevane/SettingsPopover/DeleteCatalogErrorTitle=Could not delete library"),
             .message = fromZString(
                 "$$$/Tumblevane/SettingsPopover/DeleteCatalogErrorMessage=There was an error deleting the library: ^[^1^]. Please check your network connection and try again.",
                 name_->valueNow())}));
  }

  Promise<void> leaveP() {
    // Unlike the other errors, this one is posted whoever is signed in by then; its text names no
    // library.
    return TalLibraryInfo::leaveP(*catalog_)->observeP(TalErrors::postOnError(
        {.title = fromZString(
             "$$$/Tumblevane/SettingsPopover/LeaveCatalogErrorTitle=Could not leave library"),
         .message = fromZString(
             "$$$/Tumblevane/SettingsPopover/LeaveCatalogErrorMessage=There was an error leaving the library. Please check your network connection and try again.")}));
  }

  /// Invites people one after another, and stops at the first invitation that fails.
  Promise<bool> inviteP(const Table& emails) {
    return LkPromises::allP(
               [self = Ref(this)](std::string email) {
                 return ZuCatUsers::inviteUserP(*self->catalog_, email);
               },
               emails)
        ->observeP([self = Ref(this)](const Outcome& outcome) {
          // Reads the list again instead of adding rows here, so that roles and names come from
          // the service.
          if (outcome.isData()) return self->load();
          if (!outcome.isError()) return;
          LkLogging::log("TalLibraryInfo").error("inviteUserP error: %s", outcome.toText());
          // Reaching the limit has a message of its own, because the general one blames the
          // network or the address.
          if (outcome[0] != ServiceError::kTooManyUsers)
            return TalErrors::post(collaboratorsError());
          TalErrors::post(
              {.title = fromZString(
                   "$$$/LibraryInfo/Error/MaxNumberOfUsersExceeded/Title=Could not invite user"),
               .message = fromZString(
                   "$$$/LibraryInfo/Error/MaxNumberOfUsersExceeded/Message=The maximum number of users this library can be shared with has been reached.")});
        });
  }

  Running<void> removeP(const std::string& email) {
    return ZuCatUsers::removeUserP(*catalog_, email)
        ->observeP([self = Ref(this)](const Outcome& outcome) {
          if (outcome.isData()) return self->load();
          // "UserNotPresent" means that the person is already gone, which is what the user wanted,
          // so no error is posted.
          if (outcome.isError() && outcome.message() != "UserNotPresent")
            TalErrors::post(collaboratorsError());
        });
  }

 protected:
  // Drops the running request first, because it works on the catalog that is closed next.
  void onClose() override {
    loading_.clear();
    catalog_->close();
  }

 private:
  /// Whether the library belongs to the user. Absent until it is known.
  Behavior<std::optional<bool>> isOwnerB() const {
    return ZuCatUsers::catalogOwnerIdB(*catalog_)->closingMapB(
        [id = user_->id()](const Value& ownerId) {
          // An unknown owner must stay absent and not become false, or the screen would offer to
          // leave a library that may be the user's own.
          return ownerId.isText() ? Value(ownerId == id) : Value();
        });
  }
  /// Whether files are being purged, or will be. False with the slot store, where nothing is ever
  /// purged.
  Behavior<bool> isPurgingB() const {
    // Errors are skipped and the value starts as false, so a failure in the purge's state doesn't
    // break the whole screen. The close action ties the source to the result, so that closing the
    // one ends the other.
    const Behavior<bool> told = Wompa::isNowOrWillBePurgingB(catalog_->getCatalogId());
    const Behavior<bool> shown = told->skipErrorsB({false})->toBooleanB();
    (*shown).addCloseAction([told] { told->close(); });
    return shown;
  }

  // Must stay above catalog_: members are initialised in the order of their declaration, and
  // catalog_ is opened with this user.
  const Ref<ZuUser> user_;
  const Ref<Catalog> catalog_;
  const Variable<std::string> name_;
  const Variable<Value> users_;  // false if the request has failed
  // Set by clearCache and not reset, so the button can be used once for each time the screen is
  // opened.
  const Variable<bool> isRequested_{false};
  // Holds the current request for users; attaching a new one replaces it.
  ActionSlot loading_;
};

// Creating a library.

/// Returns a row for each person to invite, and one that adds others.
Table invitedRows(const Table& emails) {
  // Removing a person is an event here, not a model as in sharingRows, because it only changes the
  // local list and there is no request to wait for.
  Table rows;
  for (const Value& email : emails.items())
    rows.append(Table{{"title", email}, {"email", email}, {"deleteEvent", "removeEmail"}});
  Table last = insertRow("Add Library", "Add Library: Sharing With Invite Users Button");
  last.set("icon", "add");
  rows.append(last);
  return rows;
}

/// Resolves with the id of the new library. If something fails, the user is told.
AnyPromise createP(const Ref<ZuUser>& user, const ZuCatalogList::NewCatalog& library) {
  return ZuCatalogList::createCatalogP(*user, library)
      ->observeP([user](const Outcome& outcome) {
        if (!outcome.isData()) return;
        // The library exists even if its invitations have failed, which a false second value
        // tells. The user then gets the error about sharing, but the promise still resolves with
        // the id, which is the first value.
        if (outcome[1] == false) TalErrors::post(collaboratorsError());
        TalLibraryInfo::reloadLists(*user);
      })
      ->observeP(tellOnError(
          user,
          {.title = fromZString("$$$/Sidebar/CreateCatalog/ErrorTitle=Could not create library"),
           .message = fromZString(
               "$$$/Sidebar/CreateCatalog/ErrorMessage=There was an error creating the library ^[^1^]. Please check your network connection and try again.",
               library.name)}))
      ->mapDataP([](Value id) { return id; })
      ->runUntilDoneP();
}

}  // namespace

// Removal goes by e-mail, so this waits until the user's address is known and isn't empty. The
// coroutine holds only a reference to the catalog, so the caller must keep it alive until the
// promise is done.
Running<void> TalLibraryInfo::leaveP(Catalog& catalog) {
  const std::string email = co_await LkReactivePromiseBridge::behaviorToPromise(
      catalog.zuUser().emailB(), [](std::string_view known) { return !known.empty(); });
  co_await ZuCatUsers::removeUserP_knownNonOwner(catalog, email);
}

void TalLibraryInfo::reloadLists(ZuUser& user) {
  // The user's own libraries and those shared with them are separate lists, each with its own
  // request.
  ZuCatalogList::requestCatalogReload(user);
  ZuCatalogList::requestSharedCatalogReload(user);
}

Ref<HxModel> TalLibraryInfo::catalogInfoModel(const std::string& libraryId,
                                              const std::string& name) {
  auto info = make<Info>(libraryId, name);
  auto model = make<HxModel>(info->screenB());
  // Closing the model closes Info, which ends its request and closes the catalog. The handlers
  // below share ownership of Info, so it exists as long as they do.
  model->addCloseAction([info] { info->close(); });
  model->onEvent("onViewAppear", "loads the list of the library's users", [info] { info->load(); });
  model->onEvent("commit(name)", "renames the library",
                 [info](const std::string& text) { return info->renameP(text); });
  model->onEvent("clearCache", "frees disk space: deletes files that can be downloaded again",
                 [info] { info->clearCache(); });
  model->onEvent("deleteCatalog", "deletes the library for all its users",
                 [info] { return info->deleteP(); });
  // Sent by the row that endRow makes for the last library. It only posts the error and asks no
  // service.
  model->onEvent("deleteNotAllowed", "shows the error that the last library can't be deleted", [] {
    TalErrors::post(
        {.title = fromZString(
             "$$$/Tumblevane/SettingsPopover/LastCatalogErrorTitle=Could not delete library"),
         .message = fromZString(
             "$$$/Tumblevane/SettingsPopover/LastCatalogErrorMessage=Could not delete the last active library.")});
  });
  model->onEvent("leaveCatalog", "leaves the library, if it belongs to somebody else",
                 [info] { return info->leaveP(); });
  model->onEvent("addInvitedEmails(emails)", "invites people; takes a list of e-mail addresses",
                 [info](const Table& emails) { return info->inviteP(emails); });
  model->onOpen("removeEmail(row)", "removes the user whose e-mail address is row.email",
                [info](const Table& row) { return info->removeP(row["email"].toText()); });
  return model;
}

Ref<HxModel> TalLibraryInfo::createCatalogModel() {
  // The handlers below copy this handle and share its value; each change makes the rows anew
  // through invitedRows.
  const Variable<Table> emails{Table()};
  auto model = make<HxModel>(LkReactive::tableB(Table{
      {"title", fromZString("$$$/CreateCatalog/Title=Add Library")},
      {"commitModel", "commit"},
      {"editingEnabled", true},
      {"createNewCatalog", true},
      {"sections",
       Table::list(
           {section(fromZString("$$$/CreateCatalog/SectionHeader/Name=Name"),
                    {Table{{"cellId", "textField"},
                           {"activateFieldOnAppear", true},
                           {"maximumCharacters", kLongestName}}}),
            ownerSection(ZuAccountService::currentUserFullNameB(),
                         ZuAccountService::currentUserEmailB()),
            Table{{"title", fromZString("$$$/CreateCatalog/SectionHeader/ShareWith=Share With")},
                  {"rows", emails->mapB(&invitedRows)}}})}}));
  model->onEvent("addInvitedEmails(emails)", "adds people to invite", [=](const Table& added) {
    const Table before = emails.valueNow().table();
    // Extends a copy, so the table that the variable still holds doesn't change. Addresses that
    // are already listed are skipped: [a] with [a, b] added gives [a, b].
    Table all = before.copy();
    for (const Value& email : added.items())
      if (!contains(before.items(), email)) all.append(email);
    emails.set(all);
  });
  model->onEvent("removeEmail(row)", "no longer invites row.email", [=](const Table& row) {
    Table left;
    for (const Value& email : emails.valueNow().table().items())
      if (email != row["email"]) left.append(email);
    emails.set(left);
  });
  // Keeps the id for each name, so that a second tap, or a retry after a lost response, doesn't
  // create a second library.
  auto idByName = std::make_shared<std::map<std::string, std::string>>();
  model->onOpen("commit(name)", "creates the library; returns its id", [=](std::string_view text) {
    const Ref<ZuUser> user = neededUser();
    const std::string name = LkStringUtils::trim(text);
    // Fails before createP is reached, so the host gets the error but no message is posted.
    if (name.empty()) return LkPromises::resolvedPromiseP(Outcome::error("InvalidName"));
    // emplace keeps an existing entry, so a second commit of "Trip" sends the first id again and
    // the new one is discarded. The name is trimmed before, so "Trip " gets the same id too. The
    // map belongs to this model, and another one starts without ids.
    const auto known = idByName->emplace(name, LkIdGenerator::uuidInLowercaseHex()).first;
    ZuCatalogList::NewCatalog library{.name = name, .id = known->second};
    for (const Value& email : emails.valueNow().table().items())
      library.invited.push_back(email.toText());
    return createP(user, library);
  });
  return model;
}

}  // namespace talvo
