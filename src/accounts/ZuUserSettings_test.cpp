/*
 * Runs the settings of a signed-in user against a simulated service, and checks both which
 * requests reach it and what the behaviors then show. `outcomeOf` waits for a promise, and `now`
 * reads a behavior after a second of simulated time. A `refresh` in between empties the caches, so
 * that the next value has to come from where it is stored.
 */
#include "accounts/ZuUserSettings.h"

#include "accounts/SignInFixture.h"
#include "testing/Documents.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using namespace ZuUserSettings;

struct ZuUserSettingsTest : sim::Simulated {
  ZuUserSettingsTest() {
    addModulesForAccountsTo(device.process().modules());
    user = signIn(cloud, ada);
  }
  void TearDown() override {
    user->close();
    user = nullptr;
    Simulated::TearDown();
  }
  void refresh() {
    outcomeOf(user->clearCaches().refreshP());
    world.runFor(1);
  }
  std::string now(const AnyBehavior& behavior) {
    world.runFor(1);
    return onOneLine(Table::list(behavior->valuesNow()));
  }
  cloud::SimulatedService cloud{world};
  cloud::User ada = cloud.signUp("ada@example.com");
  Ref<ZuUser> user;
  const std::string norway = std::string(32, 'a');
};

TEST_F(ZuUserSettingsTest, CountDownloadsHereAndOnTheService) {
  // Another device has sent its count to the service.
  cloud.answer(ada.request("POST", "/v1.0/accounts/" + ada.id + "/settings",
                           R"({"talvo":{"download_progress":{")" + norway + R"(":10}}})"));
  refresh();
  Behavior<Value, int64_t> counts = getDownloadBookmarkB(*user, norway);
  // Empties the log, so that the next check proves that a count of 5 without `doneCounting` stays
  // on this device.
  cloud.served().clear();
  outcomeOf(setDownloadBookmarkP(*user, norway, 5, false));
  EXPECT_TRUE(cloud.served().empty());
  EXPECT_EQ(now(counts), "{10,5,}");
  // 3 is smaller than the stored 5, so nothing changes, though the count is said to be complete.
  // 15 is larger than both 10 and 5, so it then replaces both.
  outcomeOf(setDownloadBookmarkP(*user, norway, 3, true));
  EXPECT_EQ(now(counts), "{10,5,}");  // never back
  outcomeOf(setDownloadBookmarkP(*user, norway, 15, true));
  EXPECT_EQ(now(counts), "{15,15,}");
  // Only after this does the 15 show that the service has stored it.
  refresh();
  EXPECT_EQ(now(counts), "{15,15,}");
}

TEST_F(ZuUserSettingsTest, LoseNoPhotoThatWaits) {
  // The first two calls aren't waited for, so they may overlap with the third. None may overwrite
  // another: 2 + 3 = 5, without the 1 for the other catalog.
  addToPendingUploadCountP(*user, norway, 2);
  addToPendingUploadCountP(*user, std::string(32, 'b'));
  EXPECT_EQ(outcomeOf(addToPendingUploadCountP(*user, norway, 3)), "data, 5");
  EXPECT_EQ(now(getPendingUploadCountB(*user, norway)), "{5,}");
  outcomeOf(resetPendingUploadCountP(*user, norway));
  EXPECT_EQ(now(getPendingUploadCountB(*user, norway)), "{0,}");
}

TEST_F(ZuUserSettingsTest, ShowAtOnceWhatWasSet) {
  // Made before the change and read without running the world, so the true can't come from the
  // service.
  Behavior<Value> isIn = vantrelOptInB(*user);
  Promise<void> set = setVantrelOptInP(*user, true);
  EXPECT_EQ(isIn->valueNow(), true);
  outcomeOf(set);
  refresh();
  EXPECT_EQ(isIn->valueNow(), true);
  outcomeOf(setVantrelOptInP(*user, std::nullopt));
  refresh();
  EXPECT_EQ(now(isIn), "{}");

  outcomeOf(setActivityBookmarkP(*user, norway, "2013-01-01T10:00:00Z"));
  EXPECT_EQ(now(getActivityBookmarkB(*user, norway)), "{\"2013-01-01T10:00:00Z\",}");
}

TEST_F(ZuUserSettingsTest, TellWhichDevicesTheUserHas) {
  outcomeOf(setDeviceClassUsedP(*user, "phone", "2013-01-01T10:00:00Z"));
  outcomeOf(setDeviceClassUsedP(*user, "web"));
  refresh();
  Promise<Table> used = deviceClassesUsedP(*user);
  outcomeOf(used);
  EXPECT_TRUE(used->outcome()[0].table()["web"].isText());
  outcomeOf(DEBUG_clearDeviceClassUsedP(*user, "web"));
  refresh();
  used = deviceClassesUsedP(*user);
  outcomeOf(used);
  EXPECT_EQ(onOneLine(used->outcome()[0]), R"({phone = "2013-01-01T10:00:00Z",})");
}

TEST_F(ZuUserSettingsTest, LeaveNoRegistrationForPushMessages) {
  // Counts the registrations that the service still has by its log: 201 adds one, 204 takes one
  // away. This is right only if none existed when the log was last cleared.
  auto registrations = [&] {
    int count = 0;
    for (const auto& served : cloud.served()) {
      if (served.request.method == "POST" && served.status == 201) count++;
      if (served.request.method == "DELETE" && served.status == 204) count--;
    }
    return count;
  };
  EXPECT_EQ(outcomeOf(registerDeviceTokenP(*user, "talvo", "production", "token")), "data, true");
  // A new token makes the app delete the earlier registration first. If that fails, so does the
  // call, and trying again completes it: 1 - 1 + 1 leaves one.
  cloud.faults().add({.method = "DELETE", .times = 1, .answer = HttpResponse{.status = 500}});
  EXPECT_EQ(outcomeOf(registerDeviceTokenP(*user, "talvo", "production", "next")),
            "error, deleteDeviceToken: error deleting token from Zu status_code: 500");
  EXPECT_EQ(outcomeOf(registerDeviceTokenP(*user, "talvo", "production", "next")), "data, true");
  EXPECT_EQ(registrations(), 1);
  EXPECT_EQ(outcomeOf(deleteDeviceTokenP(*user)), "data, true");
  EXPECT_EQ(registrations(), 0);
  cloud.served().clear();
  EXPECT_EQ(outcomeOf(deleteDeviceTokenP(*user)), "data, true");
  EXPECT_TRUE(cloud.served().empty());

  // The host registers the token twice, and the user signs out at once.
  for (int times = 0; times < 2; times++)
    registerDeviceTokenP(*user, "talvo", "production", "token");
  EXPECT_EQ(outcomeOf(deleteDeviceTokenP(*user)), "data, true");
  EXPECT_EQ(registrations(), 0);

  // The service has moved since.
  outcomeOf(registerDeviceTokenP(*user, "talvo", "production", "token"));
  int deletions = 0;
  device.serve("https://api.example", [&](const HttpRequest& request) {
    const HttpResponse answer = cloud.answer(request);
    deletions += request.method == "DELETE" && answer.status == 204;
    return answer;
  });
  LkPrefs::set("zuServerOverrideUrl", "https://api.example");
  EXPECT_EQ(outcomeOf(deleteDeviceTokenP(*user)), "data, true");
  EXPECT_EQ(deletions, 1);
  LkPrefs::set("zuServerOverrideUrl", {});

  // The device learns only now that the user's tokens are invalid.
  outcomeOf(registerDeviceTokenP(*user, "talvo", "production", "token"));
  // After so long, the deletion needs a new access token first. The 400 refuses it and leaves the
  // user without tokens.
  world.runFor(90'000);
  cloud.faults().add({.path = "*/token", .answer = HttpResponse{.status = 400}});
  EXPECT_EQ(outcomeOf(deleteDeviceTokenP(*user)), "error, no_token");
}

}  // namespace
}  // namespace talvo
