/*
 * Builds the settings screens as tables whose cells are plain values or behaviors that follow the
 * user, the preferences and the libraries. A row names its next screen in "tableModel", and the
 * model that shows the row has to register the same name with `onOpen`. The texts and screens for
 * automatic import share one path, from `librariesOf` through `destinationOf`, so that they agree
 * on which library is chosen. Choices come back as events whose handlers store them and don't
 * touch the screen; what is shown follows from the observed behaviors.
 */
#include "models/TalSettings.h"

#include "accounts/ZuAccountService.h"
#include "bridge/PendingErrors.h"
#include "catalog/ZuCatalogList.h"
#include "import/ImportMessages.h"
#include "kernel/NyConfiguration.h"
#include "models/Combine.h"
#include "models/TableView.h"
#include "models/TalAnalytics.h"
#include "models/TalAutoImport.h"
#include "models/TalZuAccountService.h"
#include "models/TalZuImportService.h"
#include "platform/HxLocalizationUtils.h"
#include "platform/HxPlatformInfo.h"
#include "runtime/HxZString.h"
#include "util/LkPrefs.h"

namespace talvo {

namespace {

using HxZString::fromZString;
using TableView::preference;
using TableView::section;
using ZuAccountService::currentUser;
using ZuAccountService::ofCurrentUserB;
using User = std::optional<Ref<ZuUser>>;
using Text = std::optional<std::string>;

/// The name of the provider with which the user has signed in.
Behavior<std::string> loginTypeB() {
  // Each field is filled from the source paired with it in the list below, and the function runs
  // on the complete record.
  struct Source {
    bool isSignedIn;
    Value service;
  };
  return combineB(
      [](const Source& now) {
        // Being signed in is tested first, so a provider that is still stored in the preferences
        // has no effect while nobody is signed in.
        if (!now.isSignedIn) return fromZString("$$$/Settings/LoginType/NotSignedIn=Not Signed In");
        if (now.service == "facebook")
          return fromZString("$$$/Settings/LoginType/FacebookId=Facebook ID");
        if (now.service == "google")
          return fromZString("$$$/Settings/LoginType/GoogleId=Google ID");
        // Any other stored provider counts as the maker's own ID. If none is stored, the text only
        // says that the user is signed in.
        return now.service.isTrue() ? fromZString("$$$/Settings/LoginType/ZorvaId=Zorva ID")
                                    : fromZString("$$$/Settings/MyAccount/SignedIn=Signed In");
      },
      {{&Source::isSignedIn, ZuAccountService::currentUserB()->toBooleanB()},
       {&Source::service, LkPrefs::prefB("authentication_service")}});
}

// The first argument stands in while nobody is signed in, so the row then has no e-mail address.
Behavior<Text> emailB() {
  return ofCurrentUserB<Text>({}, [](ZuUser& user) { return user.emailB(); });
}
// Absent while nobody is signed in. `eitherB` treats that like a refusal, because it only asks
// whether the value is true.
Behavior<Value> optInB() { return ofCurrentUserB<Value>({}, TalAnalytics::choiceB); }

// What the screens for automatic import need to know: the id of the chosen library and the two
// lists in which to look for it. A list that isn't a table isn't known yet.
struct Libraries {
  Value chosen, owned, shared;
};
// Pairs each field with its source for one user. The callers run it inside `ofCurrentUserB`, so
// the sources belong to whoever is signed in at the time.
std::vector<FieldSource<Libraries>> librariesOf(const Ref<ZuUser>& user) {
  return {{&Libraries::chosen, TalAutoImport::getAutoImportCatalogForUserB(user->id())},
          {&Libraries::owned, ZuCatalogList::catalogsB(*user)},
          {&Libraries::shared, ZuCatalogList::catalogsSharedWithUserB(*user)}};
}
/// Returns the libraries that the user can choose for automatic import: first the user's own, then
/// those of others.
std::vector<Table> librariesIn(const Libraries& now) {
  // A list that isn't known yet counts as empty. The user's own libraries are taken as they are,
  // others only once the invitation is accepted: with A owned, B accepted and C still open, the
  // result is A, B.
  std::vector<Table> libraries;
  for (const Value* list : {&now.owned, &now.shared})
    for (const Value& library : list->tableOrEmpty().items())
      if (list == &now.owned || library.table()["acceptedInvite"].isTrue())
        libraries.push_back(library.table());
  return libraries;
}
/// Returns the library for automatic import. If the lists aren't known yet, the record only has its
/// id. Absent if the library was deleted or the user has left it.
Value destinationOf(const Libraries& now) {
  // Searching `librariesIn` rather than the raw lists means that a shared library without an
  // accepted invitation can't be the destination, even if its id is stored.
  for (const Table& library : librariesIn(now))
    if (library["id"] == now.chosen) return library;
  // Both lists must be known before a missing id means that the library is gone, because it could
  // still turn up in the other one. Until then the id alone keeps the choice alive, so that the
  // screens don't briefly claim that nothing is chosen.
  const bool areKnown = now.owned.isTable() && now.shared.isTable();
  return areKnown || !now.chosen.isText() ? Value() : Table{{"id", now.chosen}};
}

/// Returns one text if the source's value is true, or else the other.
Behavior<Text> eitherB(const Behavior<Value>& source, const Text& ifSet, const Text& ifNot) {
  // The texts are captured by value, since the mapping runs again on later changes, long after the
  // caller's arguments are gone. An absent text leaves the cell without a value.
  return source->closingMapB([=](Value value) { return value.isTrue() ? ifSet : ifNot; });
}
/// Returns one text if a library is chosen for automatic import, or else the other.
Behavior<Text> autoImportTextB(const Text& ifSet, const Text& ifNot) {
  // While nobody is signed in the text is empty, which differs from `ifNot`: that one says that a
  // user exists but has no library chosen.
  return ofCurrentUserB<Text>("", [=](ZuUser& user) {
    return eitherB(combineB(&destinationOf, librariesOf(Ref(&user))), ifSet, ifNot);
  });
}

/// Returns the address of a page on the web site of the maker ("maker") or of the product
/// ("product"). The configuration names both sites.
std::string pageAt(const char* site, const std::string& path) {
  // The path is appended as it is, so it has to begin with a slash. If the configuration has no
  // text for the site, a host name is made from `site` itself.
  const Value base = NyConfiguration::section("webSites")[site];
  return (base.isText() ? base.toText() : "https://" + std::string(site) + ".example") + path;
}
std::string language() {
  return Universe::current().process().platform<HxLocalizationUtils>().getLanguageCode();
}

// The links are plain strings, fixed when the section is built. A later change of language shows
// only in a newly made model.
Table helpSection() {
  const std::string code = language();
  auto page = [](const std::string& title, const std::string& url) {
    return Table{{"title", title}, {"url", url}};
  };
  // The privacy page has no language part in its path for English, while "de" would put "/de" in
  // front. The first link, in contrast, ends in the code for every language. The last row runs an
  // action of the app instead of opening a page.
  return section(
      fromZString("$$$/Settings/SectionHeader/HelpHeader=Help"),
      {page(fromZString("$$$/Settings/Help/GettingStarted=Getting Started"),
            pageAt("maker", "/go/talvo_gettingstarted_" + code)),
       page(fromZString("$$$/Settings/Help/Support=Help & Support"), pageAt("product", "/support")),
       page(fromZString("$$$/Settings/Help/Privacy=Privacy"),
            pageAt("maker", (code == "en" ? "" : "/" + code) + "/privacy/policy.html")),
       Table{{"title", fromZString("$$$/Settings/Help/CoachMarks=Show Walkthrough Again")},
             {"action", "performCloseWithCoachMarks"}}});
}

Table deviceSection() {
  const std::string title = fromZString("$$$/Settings/SectionHeader/ThisDevice=This Device");
  // This text has two uses: on Android it is the title of the row, elsewhere the value that
  // appears beside "Import & Upload" when a library is chosen.
  const std::string autoImport =
      fromZString("$$$/Settings/ThisDevice/AutoImport/AutoImportOn=Auto-Import");
  // Android gets a single row that says On or Off. It has no rows for notifications and AirPlay,
  // although `mainSettingsModel` registers the notifications screen on every platform.
  if (HxPlatformInfo::current().isAndroid)
    return section(
        title,
        {Table{{"title", autoImport},
               {"tableModel", "importAndUpload"},
               {"valueTitle",
                autoImportTextB(fromZString("$$$/Settings/ThisDevice/AutoImport/On=On"),
                                fromZString("$$$/Settings/ThisDevice/AutoImport/Off=Off"))}}});
  // Here the value is absent, not "Off", if the user has no library chosen.
  return section(
      title,
      {Table{{"title", fromZString("$$$/Settings/ImportAndUpload/ItemTitle=Import & Upload")},
             {"tableModel", "importAndUpload"},
             {"valueTitle", autoImportTextB(autoImport, {})}},
       Table{{"title", fromZString("$$$/Settings/ThisDevice/Notifications=Notifications")},
             {"tableModel", "notifications"}},
       Table{{"title", fromZString("$$$/Settings/AirPlay/ItemTitle=AirPlay")},
             {"action", "airplayAction"},
             {"accessory", "disclosure"}}});
}

Promise<void> selectCatalogP(const std::optional<std::string>& catalogId) {
  const std::string userId = ZuAccountService::neededUser()->id();
  // Cancels the old import first, because the new choice starts another one.
  auto canceled = TalZuImportService::importWorker()
                      .requestP(ImportMessages::cancelAllAutoImportRequests({}))
                      ->runUntilDoneP();
  // Stored right after the cancellation is requested, without waiting for it to finish. An absent
  // id means that no library is chosen.
  TalAutoImport::setAutoImportCatalogForUser(userId, catalogId);
  // The caller's promise covers only the cancellation; the new choice is already stored by now.
  return canceled;
}
// Shared by the two models for automatic import, so that both react to the event in the same way.
// The name before the parenthesis must equal the "event" of the rows made in `libraryRows`.
void addSelectCatalogEvent(HxModel& model) {
  model.onEvent("selectCatalog(libraryId)",
                "chooses the library that new photos are imported into, or none",
                [](std::optional<std::string> id) { return selectCatalogP(id); });
}

Table libraryRows(const Libraries& now) {
  // Absent if there is no destination. That equals the absent id of the "None" row, which then
  // gets the check mark, also when the chosen library has been deleted.
  const Value destination = destinationOf(now).tableOrEmpty()["id"];
  auto row = [&](const Value& title, const Value& id) {
    return Table{{"title", title},
                 {"event", "selectCatalog"},
                 {"eventId", id},
                 {"accessory", id == destination ? Value("check") : Value()}};
  };
  // "None" comes first and exists even without any library. While the lists are unknown but an id
  // is stored, it is the only row and has no check mark, because its absent id differs from the
  // stored one.
  Table rows = Table::list({row(fromZString("$$$/SettingsPanel/AutoImport/DoNotImport=None"), {})});
  for (const Table& library : librariesIn(now)) rows.append(row(library["name"], library["id"]));
  return rows;
}

/// Returns the screen for automatic import. `name` is the name of the chosen library, or a text
/// that there is none.
Table importAndUploadScreen(const Value& name, bool isChosen, bool isSignedIn = true) {
  // Without a user there is nothing to choose from, so the row names no further screen.
  Table rows = Table::list(
      {Table{{"title", fromZString("$$$/Settings/ThisDevice/AutoImport=Destination Library")},
             {"valueTitle", name},
             {"tableModel", isSignedIn ? Value("autoImportCatalog") : Value()}}});
  // The choice about videos only matters with a destination, so its row comes and goes with the
  // library.
  if (isChosen)
    rows.append(
        preference(fromZString("$$$/Settings/AutoImport/AutoImportVideos=Auto-Import Videos"),
                   "autoImport_includeVideos"));
  return {{"sections",
           Table::list({Table{
               {"title", fromZString("$$$/Settings/AutoImport/Options/Title=Automatic Import")},
               {"rows", rows}}})}};
}
Table importAndUploadOf(const Libraries& now) {
  const Value library = destinationOf(now);
  // While the lists are still loading, the record has only an id. The screen then counts as chosen
  // and offers the row for videos, but the name stays absent until the lists arrive.
  if (library.isTable()) return importAndUploadScreen(library.table()["name"], /*isChosen=*/true);
  return importAndUploadScreen(fromZString("$$$/Settings/ThisDevice/AutoImport/DoNotImport=None"),
                               /*isChosen=*/false);
}

// Takes the whole record, so a default one serves as the screen without a user: a list with
// nothing but a checked "None".
Table autoImportCatalogScreen(const Libraries& now) {
  return {
      {"disallowCancel", true},
      {"sections",
       Table::list({Table{
           {"title", fromZString("$$$/Settings/AutoImport/Title=Choose Auto-Import Library")},
           {"rows", libraryRows(now)},
           {"footer",
            fromZString(
                "$$$/SettingsPanel/AutoImport/Footer=Auto import adds all photos from this device^'s camera roll to the selected library. Talvo will continue importing any new photos automatically, whenever that library is open on this device.")}}})}};
}

}  // namespace

Ref<HxModel> TalSettings::mainSettingsModel() {
  const std::string account = fromZString("$$$/Settings/SectionHeader/Account=Account");
  // The order in which sections are appended is their order on the screen. The account row names
  // its screen only while someone is signed in; otherwise "tableModel" is absent.
  Table sections = Table::list({section(
      account,
      {Table{{"title", loginTypeB()},
             {"valueTitle", emailB()},
             {"viewTitle", account},
             {"accessibilityLabel",
              fromZString("$$$/Settings/AccessibilityLabel/Login=login account")},
             {"tableModel", eitherB(ZuAccountService::currentUserB(), "loginInfo", {})}}})});
  // Guards both the row and the registration below, so a build for distribution neither shows the
  // developers' screen nor lets this model open it.
  const bool isForDevelopers = !Universe::current().process().distribution();
  if (isForDevelopers)
    sections.append(section("Development",
                            {Table{{"title", "Debug Settings"}, {"tableModel", "debugSettings"}}}));
  sections.append(deviceSection());
  sections.append(
      section(fromZString("$$$/Settings/SectionHeader/Analytics=Usage Data Program"),
              {Table{{"title", fromZString("$$$/Settings/Analytics/UsageData=Usage Data")},
                     {"tableModel", "analytics"},
                     {"valueTitle",
                      eitherB(optInB(), fromZString("$$$/Settings/Analytics/UsageData/Allow=Allow"),
                              fromZString("$$$/Settings/Analytics/UsageData/Off=Off"))}}}));
  sections.append(helpSection());
  sections.append(section({}, {Table{{"title", fromZString("$$$/Settings/Item/About=About")},
                                     {"storyboardId", "about"}}}));

  // `tableB` is needed because behaviors sit deep inside the rows, such as the e-mail address.
  // Screens made only of fixed cells use `constantB` instead.
  auto model = make<HxModel>(LkReactive::tableB(
      Table{{"title", fromZString("$$$/Settings/Title=Settings")}, {"sections", sections}}));
  // These names are the "tableModel" values of the rows above. Rename them only together.
  model->onOpen("loginInfo", "the account, and signing out", loginInfoModel);
  if (isForDevelopers)
    model->onOpen("debugSettings", "settings for developers", debugSettingsModel);
  model->onOpen("importAndUpload", "settings for automatic import", importAndUploadModel);
  model->onOpen("analytics", "whether usage data may be sent", analyticsModel);
  model->onOpen("notifications", "settings for reminders", notificationsModel);
  return model;
}

Ref<HxModel> TalSettings::loginInfoModel() {
  // The name and the address come from the current user and become absent after signing out, while
  // the first column of the second row changes to "Not Signed In".
  auto model = make<HxModel>(LkReactive::tableB(Table::list(
      {section(fromZString("$$$/Settings/LoginInfo/AccountDetails=Account Details"),
               {Table{{"title", fromZString("$$$/Settings/LoginInfo/Name=Name")},
                      {"valueTitle",
                       ofCurrentUserB<Text>({}, [](ZuUser& user) { return user.fullNameB(); })}},
                Table{{"title", loginTypeB()}, {"valueTitle", emailB()}}}),
       section({},
               {Table{{"cellId", "destructiveButton"},
                      {"title", fromZString("$$$/Settings/LoginInfo/SignOutButton=Sign Out")},
                      {"event", "logout"},
                      {"viaPromise", true},
                      {"dismissAfterEvent", true},
                      {"progressTitle",
                       fromZString("$$$/Settings/LoginInfo/SignOut/Progress=Signing Out")}}})})));
  // The name must equal the "event" of the button's row.
  model->onOpen("logout", "signs out, and waits until that is done", TalZuAccountService::logoutP);
  return model;
}

Ref<HxModel> TalSettings::debugSettingsModel() {
  // Posted each time this model is made, so the warning comes back whenever the screen is opened
  // anew.
  TalErrors::post(
      {.title = "Be Careful",
       .message =
           "These settings are designed for specific testing scenarios, and can interfere with normal app behavior if left on. You must relaunch for settings to take effect. Delete and re-install when you are done to ensure no lingering side-effects."});
  return make<HxModel>(LkReactive::constantB({Table{
      {"sections",
       Table::list(
           {section("Library View",
                    {preference("Include Device Library", "debug_includeDeviceLibrary"),
                     preference("Show hidden sharing", "debug_showHiddenSharingOptions")}),
            section("Features",
                    {preference("Infinite slideshow", "debug_infiniteSlideshow"),
                     preference("Quillon import", "useQuillonImport"),
                     preference("Upload status in show menu", "debug_showMenuHasUploadStatus")}),
            section("Startup", {preference("Show QN Chatter", "debug_show_quillon_startup")}),
            section(
                "Testing Utilities",
                {preference("Mock ZStrings", "lk_useMockZstrings"),
                 preference("Reset activity bookmark on launch", "debug_reset_activity_bookmark"),
                 preference("Show Local Notifications", "debug_reportLocalNotificationScheduling"),
                 Table{{"title", "Generate Diagnostic Log"},
                       {"storyboardName", "TalDiagnosticLog"},
                       {"action", "generateDiagnosticLog:"}}})})}}}));
}

Ref<HxModel> TalSettings::importAndUploadModel() {
  // The first argument is the screen while nobody is signed in: no name, no row for videos and no
  // way on to the list of libraries. With a user, the screen is computed again whenever one of the
  // three sources changes.
  auto model = make<HxModel>(ofCurrentUserB(
      importAndUploadScreen("", /*isChosen=*/false, /*isSignedIn=*/false),
      [](ZuUser& user) { return combineB(&importAndUploadOf, librariesOf(Ref(&user))); }));
  addSelectCatalogEvent(*model);
  // The list is a model of its own and reads the same sources, so a choice made there reaches this
  // screen without being handed back.
  model->onOpen("autoImportCatalog", "for choosing the library that new photos are imported into",
                autoImportCatalogModel);
  return model;
}

Ref<HxModel> TalSettings::autoImportCatalogModel() {
  auto model = make<HxModel>(ofCurrentUserB(autoImportCatalogScreen({}), [](ZuUser& user) {
    return combineB(&autoImportCatalogScreen, librariesOf(Ref(&user)));
  }));
  addSelectCatalogEvent(*model);
  return model;
}

Ref<HxModel> TalSettings::analyticsModel() {
  // The two check marks use the same source with the texts swapped, so exactly one row has the
  // mark. Without a decision it is the second, because an absent value isn't true.
  auto model = make<HxModel>(LkReactive::tableB(Table::list(
      {section(
           fromZString("$$$/Settings/Analytics=Usage Data Program"),
           {Table{{"title", fromZString("$$$/Settings/Analytics/UsageData/Allow=Allow")},
                  {"event", "allowSelected"},
                  {"accessory", eitherB(optInB(), "check", {})}},
            Table{{"title", fromZString("$$$/Settings/Analytics/UsageData/DontAllow=Don^}t Allow")},
                  {"event", "dontAllowSelected"},
                  {"accessory", eitherB(optInB(), {}, "check")}}},
           fromZString(
               "$$$/SettingsPanel/UsageData/Footer=In order to help us improve Talvo, we would like to periodically send anonymous, non-personalized usage data back to Zorva.")),
       section({}, {Table{{"cellType", "bevelButton"},
                          {"title", fromZString("$$$/Settings/Analytics/LearnMore=Learn More")},
                          {"url", pageAt("maker", "/go/talvo_usage_" + language())}}})})));
  // Makes one handler for each answer. If nobody is signed in, the handler does nothing, because
  // the answer is stored per user.
  auto choose = [](bool isAllowed) {
    return [isAllowed] {
      if (User user = currentUser()) TalAnalytics::setEnabledForUser(**user, isAllowed);
    };
  };
  model->onEvent("allowSelected", "allows the app to send usage data", choose(true));
  model->onEvent("dontAllowSelected", "forbids the app to send usage data", choose(false));
  return model;
}

Ref<HxModel> TalSettings::notificationsModel() {
  // Nothing in this table is a behavior of its own; the row refers to the setting by its key.
  return make<HxModel>(LkReactive::constantB({Table{
      {"sections",
       Table::list({section(
           fromZString(
               "$$$/Settings/Notifications/ImportReminder/SectionHeader=Periodic Reminders"),
           {preference(
               fromZString(
                   "$$$/Settings/Notifications/Local/ImportOftenReminder=Reminder to Import"),
               "localNotification_remindToImport")},
           fromZString(
               "$$$/Settings/Notifications/Local/Import/Footer=For auto import to do its work, you have to run Talvo periodically. This reminds you when you haven^}t run Talvo for several days."))})}}}));
}

}  // namespace talvo
