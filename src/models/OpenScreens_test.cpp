// Screens that stay open while data changes. Each has to show the same as one that is newly opened.

#include "models/AppFixture.h"
#include "models/DwLibrary.h"
#include "models/TalLibraryInfo.h"
#include "models/TalLoginService.h"
#include "models/TalSettings.h"
#include "models/TalZuAccountService.h"
#include "util/LkPrefs.h"

namespace talvo {
namespace {

/// Ann has two devices, and Ben has joined her library.
struct OpenScreensTest : AppFixture {
  // Sends a user's request to the service without going through a device, so it works whatever the
  // reachability of the devices is. In the bodies below, "+mailto:" invites somebody to a library
  // and "-mailto:" removes them.
  void ask(const cloud::User& user, const char* method, const std::string& id, const char* body) {
    cloud.answer(user.request(method, "/v1.0/catalogs/" + id, body));
  }
  cloud::User join() {
    cloud::User user = cloud.signUp("ben@example.com", "secret", "Ben", "Example");
    letIn(user, "ben@example.com");
    return user;
  }
  // Has to be declared before the apps: members are initialized in this order, and the tablet
  // needs Ben as its user.
  const cloud::User ben = join();
  App phone{*this, "phone", ann}, laptop{*this, "laptop", ann}, tablet{*this, "tablet", ben};

  // One way to open a screen. It is a function because the same screen is opened on several
  // devices, and again for each comparison; the name only serves the failure messages.
  struct Kind {
    std::string name;
    std::function<Screen(App&)> open;
  };
  /// Opens one screen of each kind on every device.
  void open(std::vector<Kind> all) {
    kinds = std::move(all);
    for (App* app : apps) screens[app] = openAll(*app);
  }
  std::vector<Screen> openAll(App& app) const {
    std::vector<Screen> opened;
    for (const Kind& kind : kinds) opened.push_back(kind.open(app));
    return opened;
  }
  // Waits until a change has reached the devices, then opens a second set of screens and expects
  // the old set to show the same. It doesn't check what they show, only that both agree, so a
  // change that reaches neither set goes unnoticed here.
  void compareAfter(const char* change, double seconds = 300) {
    settle(seconds);
    for (App* app : apps) {
      const std::vector<Screen> now = openAll(*app);
      // The new screens need time to load too. Otherwise they would be compared while still empty.
      settle(10);
      for (size_t i = 0; i < kinds.size(); i++)
        EXPECT_EQ(screens[app][i].news(), now[i].news())
            << kinds[i].name << " after " << change << " on the " << app->name;
      // Only the new set is closed. The old one stays open for the next comparison, so it lives
      // through the whole series of changes in a test.
      for (const Screen& screen : now) screen.close();
    }
  }

  void TearDown() override {
    kinds.clear();
    AppFixture::TearDown();
  }
  std::vector<Kind> kinds;
  // The screen at index i was opened by the kind at index i. The comparison relies on this, and so
  // do tests that send events to a screen by its index.
  std::map<App*, std::vector<Screen>> screens;
};

// Keeps the screens of a library open on three devices while two people change it, in steps that
// end with the deletion of the album that many of them show.
TEST_F(OpenScreensTest, ShowWhatBecomesOfALibrary) {
  const std::string photo = phone.import(160), other = phone.import(170);
  // Gives the photo a known day, which the key of the day below has to match.
  phone.library.open("assetDateEditModel", {photo}).send("setDate", {"2012-05-02T08:00:00"});
  auto albums = phone.library.open("albumsViewModel");
  albums.open("createAlbum", {"Norway"});
  settle();
  // The phone has made just one album, so the first row is it. The creation must have settled
  // before the query.
  const std::string album = phone.device.column("SELECT id FROM albums")[0];
  const std::string day = "date\t2012-05-02";

  std::vector<Kind> all;
  // The names of the library's sub-models with the arguments to open them. Some occur more than
  // once because other arguments make them show something else, such as a photo within an album.
  const std::pair<const char*, Values> ofLibrary[] = {
      {"allPhotos", {}},
      {"favorites", {}},
      {"favoritesViewModel", {}},
      {"album", {album}},
      {"tracksArray", {}},
      {"tracksArray", {"events"}},
      {"tracksArray", {"addedBy"}},
      {"tracksArray", {"keywords"}},
      {"tracksArray", {"zuUploadStatus"}},
      {"viewMenuOptionsAvailability", {}},
      {"trackCollection", {Value(), "date", Value(), day}},
      {"assetDateEditModel", {photo}},
      {"albumList", {}},
      {"albumsViewModel", {}},
      {"photoAddToNewAlbum", {}},
      {"backgroundModel", {}},
      {"conciseStatusBar", {}},
      {"detailedStatusView", {}},
      {"showCloudyButtonModel", {}},
      {"activityViewModel", {}},
      {"makeActivityBadgeModel", {}},
      {"loupe", {photo}},
      {"loupe", {photo, album}},
      {"comments", {photo}},
      {"comments", {photo, album}},
      {"largeCell", {photo}},
      {"previewImage", {photo}}};
  for (const auto& [name, values] : ofLibrary)
    all.push_back({name, [=](App& app) { return app.library.open(name, values); }});
  // These belong to the albums model rather than to the library, so a new albums model is opened
  // for each on the way.
  for (const char* name : {"albumDetailViewModelForAlbumId", "albumListCellViewModelForAlbumId",
                           "albumSharingViewModel"})
    all.push_back(
        {name, [=](App& app) { return app.library.open("albumsViewModel").open(name, {album}); }});
  open(all);

  auto loupe = phone.library.open("loupe", {photo});
  loupe.send("setCaption", {"Fjord #sea"});
  loupe.send("toggleFavorite");
  tablet.library.open("loupe", {photo}).send("toggleFavorite");
  tablet.library.open("comments", {photo}).send("addComment", {"So green"});
  compareAfter("what people say");
  albums.open("renameAlbum", {album, "Norge"});
  albums.send("addToAlbum", {album, Table::list({photo})});
  // Another hour of the same day, so that the photo stays in the collection of that day, which is
  // among the open screens.
  phone.library.open("assetDateEditModel", {photo}).send("setDate", {"2012-05-02T09:00:00"});
  compareAfter("another name and another date");
  auto sharing = albums.open("albumSharingViewModel", {album});
  sharing.send("setSharingEnabled", {true});
  loupe.resultOf("shareUrl");
  settle();
  sharing.send("setAllowDownloads", {true});
  compareAfter("sharing");
  sharing.send("setSharingEnabled", {false});
  loupe.resultOf("unshare");
  loupe.open("develop").send("apply", {edited({400, 800})});
  compareAfter("an edit");
  phone.library.open("trackEditModel", {day}).send("setEventName", {"Trip"});
  phone.import(180);
  // Deletes the second photo, since the first is what the open loupe, comments and date screens
  // were given.
  phone.library.open("loupe", {other}).send("deleteAssetFromLibrary");
  ask(ann, "POST", catalogId, R"({"users":["+mailto:eve@example.com"]})");
  compareAfter("an event, other photos and people");
  // Comes last, because the earlier steps need the album. Screens of the deleted album have to
  // agree with new ones that are opened with its id.
  albums.send("deleteAlbum", {album});
  compareAfter("the end of an album");
}

// Opens the screens while the service is down, so they begin without its answers and have to catch
// up by themselves once it runs.
TEST_F(OpenScreensTest, ShowLibrariesOnceThereIsANetwork) {
  const cloud::User eve = cloud.signUp("eve@example.com", "secret", "Eve", "Example");
  const std::string hers = LkIdGenerator::uuidInLowercaseHex();
  ask(eve, "PUT", hers, R"({"name":"Eve's Library"})");
  settle();
  cloud.kill();
  // Restarting after the service has stopped makes the apps begin without anything from it that
  // was held only in memory.
  for (App* app : apps) app->restart();
  const std::string id = catalogId;
  // Turns a function that makes a model into one that opens it on a given app. These screens stand
  // on their own and aren't opened from the app's library model.
  auto top = [](auto make) { return [make](App& app) { return app.keep(make); }; };
  open({{"the account", top(TalZuAccountService::appStateModel)},
        {"libraries", top(TalZuAccountService::libraryListModel)},
        {"a library", top([id] { return DwLibrary::makeLibraryModel(id); })},
        {"signing in", top(TalLoginService::model)},
        {"settings", top(TalSettings::mainSettingsModel)},
        {"import", top(TalSettings::importAndUploadModel)},
        {"libraries for it", top(TalSettings::autoImportCatalogModel)},
        {"reports", top(TalSettings::analyticsModel)}});
  settle(60);
  cloud.start();
  // A little over half an hour, much longer than the usual 300 seconds of a comparison, because
  // the lists of libraries take that long to be fetched again.
  constexpr double kUntilListsAreFetched = 1900;
  compareAfter("a time without a network", kUntilListsAreFetched);
  // Index 5 is "import" and index 7 is "reports" in the list above. Another order there would send
  // these events to the wrong screens.
  screens[&phone][5].send("selectCatalog", {catalogId});
  screens[&phone][7].send("allowSelected");
  const Screen people =
      phone.keep([&] { return TalLibraryInfo::catalogInfoModel(id, "Ann's Library"); });
  people.send("commit", {"Our Library"});
  people.send("addInvitedEmails", {Table::list({"eve@example.com"})});
  ask(eve, "POST", hers, R"({"users":["+mailto:ann@example.com"]})");
  compareAfter("choices and invitations", kUntilListsAreFetched);
  // The two acceptances take different ways: Eve's goes straight to the service, while Ann's comes
  // from her open list of libraries, at index 1.
  ask(eve, "POST", catalogId, R"({"sharing":{"state":"accepted"}})");
  screens[&phone][1].resultOf("acceptInvitation", {hers});
  compareAfter("their acceptance", kUntilListsAreFetched);
}

TEST_F(OpenScreensTest, OpenTheLibraryAgainToAGuestWhoIsInvitedBack) {
  const std::string photo = phone.import(160);
  tablet.library.open("allPhotos").shows(photo);
  // The next sync comes after the second invitation, or before.
  for (const double pause : {0, 100}) {
    settle();
    ask(ann, "POST", catalogId, R"({"users":["-mailto:ben@example.com"]})");
    world.runFor(pause);
    const Screen picture = tablet.library.open("previewImage", {photo});
    tablet.library.shows("cantAccessReason = noAccess");
    world.runFor(pause);  // meanwhile the service refuses the picture
    picture.close();
    letIn(ben, "ben@example.com");
    settle();
    EXPECT_THAT(tablet.library.text(),
                testing::Not(testing::HasSubstr("cantAccessReason = noAccess")));
  }
}

TEST_F(OpenScreensTest, TellThatTheirLibraryWasLeftOnThisDevice) {
  tablet.library.shows("catalogName = Ann's Library");
  tablet.keep([&] { return TalLibraryInfo::catalogInfoModel(catalogId, "Ann's Library"); })
      .send("leaveCatalog");
  tablet.library.shows("cantAccessReason = doesNotExist");
}

TEST_F(OpenScreensTest, TellWhichVersionsThereAreToChooseFrom) {
  const std::string photo = phone.import(160);
  laptop.library.open("allPhotos").shows(photo);
  // Both edits have the same crop settings and differ in the look, so the two devices leave
  // different versions of one photo.
  auto edit = [&](App& app, const char* look) {
    Table settings = edited({400, 800});
    settings.set("xmpLook", look);
    app.library.open("loupe", {photo}).open("develop").send("apply", {settings});
  };
  // The laptop must have the photo before it goes offline. Its edit then stays there while the
  // phone's reaches the service, and the two meet when the laptop is back.
  laptop.device.process->reachability().set("unreachable");
  edit(laptop, "dark");
  edit(phone, "light");
  settle();
  laptop.device.process->reachability().set("wifi");
  auto conflicts = laptop.library.open("detailedStatusView").open("conflictedPhotos");
  conflicts.shows(photo);
  conflicts.open("resolve", {photo}).shows("secondChangeMessage = Last Changed: ");
}

TEST_F(OpenScreensTest, TellWhatOthersSayWhilePhotosAreUploadedForHours) {
  const std::string photo = phone.import(160);
  settle();
  // Added after the first photo has settled, so that only the forty that follow are held up and
  // the tablet can comment on the first.
  cloud.faults().add({.method = "PUT", .path = "*/master", .delay = 50});
  for (int i = 0; i < 40; i++) phone.device.import("2012-05-02T08:07:06");
  settle(30);
  tablet.library.open("comments", {photo}).send("addComment", {"So green"});
  phone.device.in([] { LkPrefs::set("debug_reset_activity_bookmark", true); });
  phone.library.open("activityViewModel").shows("So green");
  phone.library.open("makeActivityBadgeModel").shows("1");
  phone.library.open("conciseStatusBar").shows("Syncing");  // the uploads still go on
}

TEST_F(OpenScreensTest, ShowNothingOfTheUserBefore) {
  const cloud::User eve = cloud.signUp("eve@example.com", "secret", "Eve", "Example");
  ask(eve, "PUT", LkIdGenerator::uuidInLowercaseHex(), R"({"name":"Eve's Library"})");
  auto top = [](auto make) { return [make](App& app) { return app.keep(make); }; };
  open({{"the account", top(TalZuAccountService::appStateModel)},
        {"libraries", top(TalZuAccountService::libraryListModel)},
        {"signing in", top(TalLoginService::model)},
        {"settings", top(TalSettings::mainSettingsModel)},
        {"import", top(TalSettings::importAndUploadModel)},
        {"libraries for it", top(TalSettings::autoImportCatalogModel)},
        {"reports", top(TalSettings::analyticsModel)},
        {"what failed", top(TalErrors::pendingErrorsModel)}});
  // Ann leaves traces in several places first: a default library, an import choice, a choice about
  // reports and an error message with her name. Index 5 is "libraries for it" here, unlike in the
  // test above.
  screens[&phone][0].send("saveDefaultCatalog", {catalogId});
  screens[&phone][5].send("selectCatalog", {catalogId});
  screens[&phone][6].send("allowSelected");
  settle();
  phone.device.in([] { TalErrors::postMessage("Ann's photo can't be shared"); });
  phone.library.close();
  phone.device.in([] { ZuAccountService::setCurrentUser({}); });
  compareAfter("signing out");
  phone.device.handTo(eve);
  compareAfter("another user");
  for (size_t i = 0; i < kinds.size(); i++)
    EXPECT_THAT(screens[&phone][i].text(),
                testing::Not(testing::ContainsRegex("Ann|ann@|" + ann.id + "|" + catalogId)))
        << kinds[i].name;
  phone.device.handTo(ann);
  compareAfter("her return");
}

TEST_F(OpenScreensTest, RefuseALibraryThatIsHereOnlyForOthers) {
  // Ann uses the tablet when Ben is removed, so the library on it is in use by her and he learns
  // of the removal only when he gets it back.
  tablet.device.handTo(ann);
  tablet.startAnew();
  ask(ann, "POST", catalogId, R"({"users":["-mailto:ben@example.com"]})");
  tablet.import(160);
  settle();
  cloud.kill();  // so that it can't refuse the library itself
  // The service is down in both cases. With "wifi" the device believes that it has a network, with
  // "unreachable" it knows that it has none; the refusal has to come within a second either way.
  for (const char* network : {"wifi", "unreachable"}) {
    tablet.device.process->reachability().set(network);
    tablet.device.handTo(ben);
    tablet.startAnew();
    world.runFor(1);
    EXPECT_THAT(tablet.library.text(), testing::HasSubstr("cantAccessReason = noAccess"))
        << network;
  }

  // Ann invites him again. The library's own list of users is still the old one.
  cloud.start();
  letIn(ben, "ben@example.com");
  tablet.device.process->reachability().set("wifi");
  auto isWelcome = [&] { return tablet.library.text().find("noAccess") == std::string::npos; };
  EXPECT_TRUE(world.runUntil(isWelcome, 120));
}

TEST_F(OpenScreensTest, SavePhotosOfALibraryThatItsOwnerHasDeleted) {
  tablet.device.process->reachability().set("unreachable");
  // Imported while offline, so the service can't have the original when the library is deleted.
  // The export at the end has to take it from the tablet.
  const std::string photo = tablet.import(160);
  ask(ann, "PUT", std::string(31, '0') + "2", R"({"name":"Ann's other library"})");
  ask(ann, "DELETE", catalogId, "");
  tablet.device.process->reachability().set("wifi");
  tablet.library.shows("cantAccessReason = doesNotExist");
  tablet.library.open("photoExporting", {Table::list({photo})}).shows("result = true");
}

struct SlotStoreScreensTest : AppFixture {
  const bool isSlotStore = usesSlotStore = true;  // before there is a device
  App phone{*this, "phone", ann};
};

TEST_F(SlotStoreScreensTest, ShowWhatTheLibraryIsCalled) {
  phone.library.shows("catalogName = Ann's Library");
  phone.keep([&] { return TalLibraryInfo::catalogInfoModel(catalogId, "Ann's Library"); })
      .send("commit", {"Our Library"});
  phone.library.shows("catalogName = Our Library");
}

TEST_F(SlotStoreScreensTest, OpenTheLibraryToAnotherUserOfTheDeviceOnlyWhileInvited) {
  const cloud::User ben = cloud.signUp("ben@example.com", "secret", "Ben", "Example");
  // Hands the phone over, starts the app anew and tells whether the library is refused. It changes
  // who uses the phone, so the order of the calls below matters.
  auto isRefusedTo = [&](const cloud::User& next) {
    phone.device.handTo(next);
    phone.startAnew();
    settle();
    return phone.library.text().find("noAccess") != std::string::npos;
  };
  EXPECT_FALSE(isRefusedTo(ann));
  // The second round shows that an earlier removal doesn't outlast a new invitation, and that an
  // earlier invitation doesn't outlast a new removal.
  for (const char* invitation : {"the first", "the second"}) {
    letIn(ben, "ben@example.com");
    EXPECT_FALSE(isRefusedTo(ben)) << invitation;
    cloud.answer(ann.request("POST", "/v1.0/catalogs/" + catalogId,
                             R"({"users":["-mailto:ben@example.com"]})"));
    // Ann has to get in before Ben is tried: the removal concerns him alone, and her use of the
    // library mustn't open it to him.
    EXPECT_FALSE(isRefusedTo(ann)) << invitation;
    EXPECT_TRUE(isRefusedTo(ben)) << invitation;
  }
}

}  // namespace
}  // namespace talvo
