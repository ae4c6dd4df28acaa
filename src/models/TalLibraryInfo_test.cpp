// The screens of libraries and of the app's settings.

#include "models/TalLibraryInfo.h"

#include "catalog/ZuCatalogList.h"
#include "models/ModelsFixture.h"
#include "models/TalLocalNotifications.h"
#include "models/TalSettings.h"

namespace talvo {
namespace {

// Each test starts with the signed-in user Ada and her library catalogId, opens screens as models
// and closes them itself at the end.
struct TalLibraryInfoTest : ModelsFixture {};

/// Makes its thread release its objects only in the second round.
struct Late final : ModuleState {
  void releaseObjects() override {
    // The first call finds isSecond false, sets it and keeps the model. The second finds it true
    // and drops the model, so one round of releasing is not enough for this state.
    if (std::exchange(isSecond, true)) kept = nullptr;
  }
  Ref<HxModel> kept = make<HxModel>(LkReactive::constantB({1}));
  bool isSecond = false;
};

TEST_F(TalLibraryInfoTest, InvitesUntilTheServiceRefuses) {
  auto info = TalLibraryInfo::catalogInfoModel(catalogId, "Ada's Library");
  EXPECT_THAT(shown(info), testing::HasSubstr("Invite users"));
  // Refuses one POST. The delay added after it is spent first, so b's invitation is slow but
  // succeeds, c's is refused, and the one for third must not be sent at all.
  cloud.faults().add(
      {.method = "POST",
       .times = 1,
       .answer = HttpResponse{.status = 403, .body = std::string(R"({"code":1014})")}});
  cloud.faults().add({.method = "POST", .times = 1, .delay = 0.1});  // befalls the first
  send(info, "addInvitedEmails",
       {Table::list({"b@example.com", "c@example.com", "third@example.com"})});
  // The refusal has to end the batch: going on after c would put third into a request body.
  for (const cloud::Served& served : cloud.served())
    EXPECT_EQ(served.request.body.view().find("third"), std::string_view::npos);
  EXPECT_THAT(errors(), testing::HasSubstr("The maximum number of users this library can be "
                                           "shared with has been reached."));
  // The refusal applies to its own batch alone. The fault is spent by now, so e gets through, and
  // b, accepted before the refusal, stays listed.
  send(info, "addInvitedEmails", {Table::list({"e@example.com"})});
  EXPECT_THAT(shown(info), testing::AllOf(testing::HasSubstr("b@example.com"),
                                          testing::HasSubstr("e@example.com"),
                                          testing::Not(testing::HasSubstr("c@example.com"))));

  for (const std::string name : {"Our Library", "Ada's Library"}) {
    // After each rename both the screen and the service are asked, since the screen alone could
    // show a name that was not saved.
    send(info, "commit", {name});
    EXPECT_THAT(shown(info), testing::HasSubstr("\"" + name + "\""));
    EXPECT_THAT(cloud.answer(ada.request("GET", "/v1.0/catalogs/" + catalogId)).body.view(),
                testing::HasSubstr("\"" + name + "\""));
  }
  // A failed load must not be final: the same event has to load the people again once the service
  // is back.
  cloud.kill();
  send(info, "onViewAppear");
  EXPECT_THAT(shown(info), testing::HasSubstr("Could not connect"));
  cloud.start();
  send(info, "onViewAppear");
  EXPECT_THAT(shown(info), testing::HasSubstr("e@example.com"));
  info->close();
}

TEST_F(TalLibraryInfoTest, TellsTheNextUserNoNamesOfLibraries) {
  const cloud::User ben = cloud.signUp("ben@example.com");
  auto info = TalLibraryInfo::catalogInfoModel(catalogId, "Ada's Library");
  for (const bool isBenHere : {false, true}) {
    // The rename fails 5 seconds after it is sent. In the second pass Ben signs in after 1 second,
    // so the failure arrives while he is the user.
    cloud.faults().add({.method = "POST",
                        .times = 1,
                        .answer = HttpResponse{.status = 500, .body = std::string()},
                        .delay = 5});
    info->events.find("commit")->second(Values{"Divorce"})->runUntilDone();
    world.runFor(1);
    if (isBenHere) signIn(cloud, ben);
    world.runFor(10);
    // One check serves both passes: Ada has to read which rename failed, so the name is found
    // while isBenHere is false, and Ben must not read it, so it is missing when that is true.
    EXPECT_EQ(errors().find("Divorce") == std::string::npos, isBenHere);
    // Without this, Ada's message from the first pass would still be there in the second.
    TalErrors::removeAll();
  }
  info->close();
}

TEST_F(TalLibraryInfoTest, OffersToLeaveOrDeleteOnlyOnceTheOwnerIsKnown) {
  cloud::User ben = cloud.signUp("ben@example.com");
  // Ada is signed in both times. As the owner she may delete the library; when Ben owns it she can
  // only leave.
  for (const auto& [owner, offered] :
       {std::pair(&ada, "Delete this Library"), std::pair(&ben, "Leave this Library")}) {
    setOwner(*owner);
    world.runFor(1);
    auto info = TalLibraryInfo::catalogInfoModel(catalogId, "Ada's Library");
    std::set<std::string> buttons;
    // Gathers the title from each value that the screen passes through, not just the last. The set
    // must hold exactly "", from when the section has no rows, and the right offer, so a wrong
    // button shown for a moment fails the test.
    info->valueB->onDataB([&](const Table& screen) {
      const Table last = screen["sections"].table()[5].table()["rows"].table();
      buttons.insert(last.empty() ? "" : last[1].table()["title"].toText());
    });
    world.runFor(2);
    EXPECT_THAT(buttons, testing::ElementsAre("", offered));
    info->close();
  }
}

TEST_F(TalLibraryInfoTest, RemindsNobodyWhoDoesNotWantIt) {
  auto reminder = TalLocalNotifications::model(catalogId);
  // Ends with the setting stored as off, which differs from a setting that was never stored.
  for (bool isOn : {true, false}) LkPrefs::set("localNotification_remindToImport", isOn);
  EXPECT_EQ(shown(reminder), "{}");
  LkPrefs::set("localNotification_remindToImport", true);
  // Sends no library, so there is nothing to remind of although the setting is now on.
  send(reminder, "setCatalog");
  EXPECT_EQ(shown(reminder), "{}");
  reminder->close();
}

TEST_F(TalLibraryInfoTest, MakesALibraryWithPeople) {
  auto screen = TalLibraryInfo::createCatalogModel();
  send(screen, "addInvitedEmails", {Table::list({"x@example.com", "b@example.com"})});
  // Repeats b, and x is removed next, which leaves b and c to be invited.
  send(screen, "addInvitedEmails", {Table::list({"b@example.com", "c@example.com"})});
  send(screen, "removeEmail", {Table{{"email", "x@example.com"}}});
  // A name of blanks is refused, but the screen stays usable: the next commit still knows the
  // addresses entered before.
  EXPECT_EQ(outcomeOf(screen->models.find("commit")->second(Values{"  "}).promise),
            "error, InvalidName");
  const std::string id =
      dataOf(screen->models.find("commit")->second(Values{"Norway"}).promise).toText();
  auto info = TalLibraryInfo::catalogInfoModel(id, "Norway");
  EXPECT_THAT(shown(info), testing::AllOf(testing::HasSubstr("b@example.com"),
                                          testing::HasSubstr("c@example.com"),
                                          testing::Not(testing::HasSubstr("x@example.com"))));
  screen->close();
  info->close();
}

TEST_F(TalLibraryInfoTest, MakesOneLibraryForWhoTriesAgain) {
  auto screen = TalLibraryInfo::createCatalogModel();
  auto commit = [&] { return screen->models.find("commit")->second(Values{"Norway"}).promise; };
  // The answer to the first PUT gets lost, so the screen sees a failure and cannot tell whether
  // the library was made.
  cloud.faults().add({.method = "PUT", .path = "*/catalogs/*", .times = 1, .losesAnswer = true});
  const AnyPromise first = commit();
  world.runFor(300);
  EXPECT_TRUE(first->isResolved() && first->outcome().isError());
  // Two taps at once after the failure. Both must succeed, yet the three commits together may add
  // just one library.
  const AnyPromise taps[] = {commit(), commit()};
  for (const AnyPromise& made : taps) dataOf(made);
  EXPECT_EQ(dataOf(ZuCatalogList::catalogsP(*user)).table().length(), 2) << "with Ada's own";
  screen->close();
}

TEST_F(TalLibraryInfoTest, ShowsTheSettings) {
  auto settings = TalSettings::mainSettingsModel();
  LkPrefs::set("authentication_service", "google");
  EXPECT_THAT(shown(settings), testing::HasSubstr("Google ID"));
  auto importing = TalSettings::importAndUploadModel();
  EXPECT_THAT(shown(importing), testing::HasSubstr("valueTitle = \"None\""));
  send(importing, "selectCatalog", {catalogId});
  EXPECT_THAT(shown(importing), testing::HasSubstr("Auto-Import Videos"));
  // The settings screen opened earlier has to follow a choice made in another screen, without
  // being opened again.
  EXPECT_THAT(shown(settings), testing::HasSubstr("valueTitle = \"Auto-Import\""));
  auto choice = TalSettings::autoImportCatalogModel();
  EXPECT_THAT(shown(choice), testing::HasSubstr("accessory = \"check\""));

  auto reminder = TalLocalNotifications::model(catalogId);
  EXPECT_EQ(shown(reminder), "{}");
  LkPrefs::set("localNotification_remindToImport", true);
  EXPECT_THAT(shown(reminder), testing::HasSubstr("when = 1209600"));
  // Kept for comparison: becoming active must publish a new reminder, even though neither the
  // setting nor the library has changed.
  const Value before = reminder->valueB->valueNow();
  send(reminder, "didBecomeActive");
  EXPECT_NE(reminder->valueB->valueNow(), before);
  for (const auto& model : {settings, importing, choice, reminder}) model->close();
  // Brings in the state that still holds its model after the first call of releaseObjects.
  universe.state<Late>();
}

TEST_F(TalLibraryInfoTest, LetsNothingComeIntoALibraryThatHasGone) {
  auto made = TalLibraryInfo::createCatalogModel();
  const Value id = resultOf(made, "commit", {"Norway"});
  auto settings = TalSettings::mainSettingsModel();
  auto importing = TalSettings::importAndUploadModel();
  // Makes the new library the target of imports, so that deleting it below has a choice to undo in
  // both open settings screens.
  send(importing, "selectCatalog", {id});
  EXPECT_THAT(shown(importing), testing::HasSubstr("valueTitle = \"Norway\""));
  auto info = TalLibraryInfo::catalogInfoModel(id.toText(), "Norway");
  send(info, "deleteCatalog");
  EXPECT_THAT(shown(importing), testing::HasSubstr("valueTitle = \"None\""));
  EXPECT_THAT(shown(settings), testing::Not(testing::HasSubstr("valueTitle = \"Auto-Import\"")));
  for (const auto& model : {made, settings, importing, info}) model->close();
}

}  // namespace
}  // namespace talvo
