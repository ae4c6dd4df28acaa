#include "models/TalZuAccountService.h"

#include "models/AccountFixture.h"

namespace talvo {
namespace {

using namespace TalZuAccountService;

struct TalZuAccountServiceTest : AccountFixture {
  TalZuAccountServiceTest() {
    ada = cloud.signUp("ada@example.com", "secret", "Ada", "Example");
    ben = cloud.signUp("ben@example.com", "secret", "Ben", "Example");
    for (auto& [owner, library] : {std::pair(ada, norway), {ada, sweden}, {ben, home}})
      cloud.answer(owner.request("PUT", "/v1.0/catalogs/" + library,
                                 R"({"name":")" + library.substr(0, 1) + R"("})"));
  }
  void send(const Ref<HxModel>& model, const char* event, const Value& value) {
    if (auto rest = model->events.at(event)(Args(&value, 1))) rest->runUntilDone();
  }
  std::string answerOf(const Ref<HxModel>& model, const char* selector, const Value& value) {
    return outcomeOf(model->models.at(selector)(Args(&value, 1)).promise);
  }
  int registrations() {
    int count = 0;
    for (const auto& served : cloud.served()) {
      bool isDevice = served.request.url.find("/devices") != std::string::npos;
      if (isDevice) count += served.status == 201 ? 1 : served.status == 204 ? -1 : 0;
    }
    return count;
  }

  cloud::User ada, ben;
  const std::string norway = std::string(32, 'a'), sweden = std::string(32, 'b'),
                    home = std::string(32, 'c');
};

TEST_F(TalZuAccountServiceTest, SignsOutOnlyWhenPushMessagesEnd) {
  ASSERT_TRUE(signIn("username=ada%40example.com&password=secret")) << view->told;
  Ref<HxModel> state = appStateModel();
  EXPECT_TRUE(shows(state, "currentUserId = \"" + ada.id));
  send(state, "registerDeviceToken", "token");
  EXPECT_TRUE(world.runUntil([&] { return registrations() == 1; }));
  world.runFor(5);

  Ref<HxModel> errors = TalErrors::pendingErrorsModel();
  device.reachability().set("unreachable");
  EXPECT_THAT(outcomeOf(logoutP()), testing::StartsWith("error"));
  EXPECT_TRUE(shows(errors, "Logout could not be completed. Check your network connection"));
  EXPECT_EQ(ZuAccountService::getCurrentUserId(), ada.id);

  device.reachability().set("wifi");
  EXPECT_EQ(outcomeOf(logoutP()), "data, done");
  EXPECT_EQ(registrations(), 0);
  EXPECT_TRUE(device.keychain().entries.empty());
  EXPECT_TRUE(shows(state, "hasValidLogin = false"));
  EXPECT_EQ(answerOf(state, "validateCatalogId", norway), "data, false, no_user");
  errors->close();
  state->close();
}

TEST_F(TalZuAccountServiceTest, ReportsNoErrorToWhomItHasSignedOutOffline) {
  ASSERT_TRUE(signIn("username=ada%40example.com&password=secret")) << view->told;
  Ref<HxModel> errors = TalErrors::pendingErrorsModel();
  device.reachability().set("unreachable");
  EXPECT_EQ(outcomeOf(logoutP()), "data, done");
  world.runFor(1);
  EXPECT_EQ(ZuAccountService::getCurrentUserId(), std::nullopt);
  EXPECT_TRUE(shows(errors, "errorQueue = {}"));
  errors->close();
}

TEST_F(TalZuAccountServiceTest, LeavesNoPushMessagesThoughTheTokenChangesMeanwhile) {
  for (double delay : {0.01, 1.0, 3.0}) {
    SCOPED_TRACE(delay);
    ASSERT_TRUE(signIn("username=ada%40example.com&password=secret")) << view->told;
    Ref<HxModel> state = appStateModel();
    send(state, "registerDeviceToken", "token");
    EXPECT_TRUE(world.runUntil([&] { return registrations() == 1; }));
    world.runFor(5);
    cloud.faults().add({.method = "DELETE", .path = "*/devices/*", .times = 1, .delay = 3});
    AnyPromise signedOut = logoutP();
    signedOut->runUntilDone();
    world.runFor(delay);
    send(state, "registerDeviceToken", "next");
    EXPECT_EQ(outcomeOf(signedOut), "data, done");
    world.runFor(5);
    EXPECT_EQ(registrations(), 0);
    state->close();
    cloud.served().clear();
  }
}

TEST_F(TalZuAccountServiceTest, LeavesNoPushMessagesOfAnEarlierSignIn) {
  const std::string form = "username=ada%40example.com&password=secret";
  ASSERT_TRUE(signIn(form)) << view->told;
  Ref<HxModel> state = appStateModel();
  send(state, "registerDeviceToken", "token");
  EXPECT_TRUE(world.runUntil([&] { return registrations() == 1; }));
  world.runFor(5);
  logoutForRelogin();
  world.runFor(5);
  ASSERT_TRUE(signIn(form)) << view->told;
  world.runFor(5);
  EXPECT_EQ(outcomeOf(logoutP()), "data, done");
  EXPECT_EQ(registrations(), 0);
  state->close();
}

TEST_F(TalZuAccountServiceTest, TellsNobodyWhatFailedForTheUserBefore) {
  Ref<HxModel> state = appStateModel();
  Ref<HxModel> errors[] = {TalErrors::pendingErrorsModel(), TalvoErrors::pendingErrorsModel()};
  talvo::signIn(cloud, ada);
  world.runFor(1);
  TalErrors::postMessage("Norway has no cover");
  TalvoErrors::postMessage("Norway has no name");
  for (const cloud::User* next : {&ada, &ben}) {
    ZuAccountService::setCurrentUser({});
    world.runFor(1);
    talvo::signIn(cloud, *next);
    world.runFor(1);
    for (const auto& queue : errors)
      EXPECT_EQ(onOneLine(queue->valueB->valueNow()).find("Norway") != std::string::npos,
                next == &ada);
  }
  for (const auto& queue : errors) queue->close();
  state->close();
}

/// A device on which Ben looks at his libraries.
struct LibraryList {
  LibraryList(sim::SimulatedProcess& process) : process(process) {}
  /// Returns whether one of the lists is known and has the library.
  bool has(const std::string& list, const std::string& library) const {
    Universe::Entered inside(process.main());
    const Value known = model->valueB->valueNow().table()[list];
    return known.isTable() && std::ranges::any_of(known.table().items(), [&](const Value& entry) {
             return entry.table()["id"] == library &&
                    (list != "invitations" || entry.table()["ownerFullName"] == "Ada Example");
           });
  }
  sim::SimulatedProcess& process;
  Ref<HxModel> model;
};

TEST_F(TalZuAccountServiceTest, ShowsInvitationsOnAllDevices) {
  LibraryList phone(device), tablet(world.startProcess("tablet"));
  prepare(tablet.process);
  for (LibraryList* list : {&phone, &tablet}) {
    Universe::Entered inside(list->process.main());
    talvo::signIn(cloud, ben);
    list->model = libraryListModel();
  }
  world.runFor(30);
  for (const std::string& library : {norway, sweden})
    cloud.answer(ada.request("POST", "/v1.0/catalogs/" + library,
                             R"({"users":["+mailto:ben@example.com"]})"));
  EXPECT_TRUE(world.runUntil(
      [&] { return phone.has("invitations", norway) && phone.has("invitations", sweden); }, 120));

  EXPECT_EQ(answerOf(phone.model, "acceptInvitation", norway), "data, true");
  EXPECT_EQ(answerOf(phone.model, "declineInvitation", sweden), "data, true");
  for (const LibraryList* list : {&phone, &tablet}) {
    EXPECT_TRUE(world.runUntil(
        [&] {
          return list->has("acceptedSharedCatalogs", norway) && list->has("ownedCatalogs", home) &&
                 !list->has("invitations", norway) && !list->has("invitations", sweden);
        },
        120));
    EXPECT_FALSE(list->has("acceptedSharedCatalogs", sweden));
  }
  for (LibraryList* list : {&phone, &tablet}) {
    Universe::Entered inside(list->process.main());
    list->model->close();
    list->model = nullptr;
  }
  EXPECT_THAT(tablet.process.end(), testing::IsEmpty());
}

}  // namespace
}  // namespace talvo
