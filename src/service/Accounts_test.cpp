/*
 * Checks accounts from outside, by sending requests to the service as ann and as a second user,
 * ben, whom two of the tests sign up. The tests cover a profile with its settings and devices,
 * what remains after an account is deleted, and which invitations to a catalog are accepted.
 * Within a test, requests build on what the earlier ones left behind, so their order matters.
 */
#include "service/ServiceFixture.h"
#include "testing/Documents.h"

namespace talvo::cloud {
namespace {

using testing::EndsWith;
using testing::StartsWith;

struct AccountsTest : ServiceFixture {
  // Ann reads her own profile here without naming her id; the id in the answer is her real one.
  const std::string kOwn = "/v1.0/accounts/" + std::string(32, '0');
  std::string account(const User& user) { return "/v1.0/accounts/" + user.id; }
};

TEST_F(AccountsTest, KeepSettingsAndDevices) {
  expect(204, ann, "POST", account(ann) + "/settings",
         R"({"talvo":{"vantrelOptIn":true,"download_progress":{"a":1}}})");
  // Settings are merged one level below the app's name: null takes vantrelOptIn away, while
  // download_progress is replaced as a whole, so a is gone and only b is left.
  expect(204, ann, "POST", account(ann) + "/settings",
         R"({"talvo":{"vantrelOptIn":null,"download_progress":{"b":2}}})");
  Table profile = json(ann, kOwn);
  EXPECT_EQ(onOneLine(profile["settings"]), "{talvo = {download_progress = {a = 1,b = 2,},},}");
  EXPECT_EQ(profile["status"], Value("active"));
  EXPECT_THAT(profile["id"].toText(), EndsWith(ann.id));

  expect(201, ann, "POST", account(ann) + "/devices",
         R"({"push_env":"production","app_id":"talvo","device_token":"00ff"})");
  // The next request replaces the response, so the device's address has to be kept now.
  std::string device(response.headers["Location"]);
  EXPECT_THAT(device, StartsWith("https://api.localhost/v1.0/accounts/"));
  User ben = service->signUp("ben@example.com");
  expect(403, ben, "DELETE", device);
  expect(403, ben, "POST", account(ann) + "/settings", R"({"talvo":{}})");
  expect(204, ann, "DELETE", device);
  expect(404, ann, "DELETE", device);
}

TEST_F(AccountsTest, GoWithAllThatIsTheirs) {
  User ben = service->signUp("ben@example.com");
  expect(201, ben, "PUT", "/v1.0/catalogs/" + id(2000), R"({"name":"Ben's"})");
  expect(204, ben, "POST", "/v1.0/catalogs/" + id(2000),
         R"({"users":["+mailto:ann@example.com"]})");
  // Each of the two is now invited to the other's catalog, so the deletion has to clean up in both
  // directions.
  expect(204, ann, "POST", kCatalog, R"({"users":["+mailto:ben@example.com"]})");
  expect(403, ann, "DELETE", account(ben));
  expect(204, ben, "DELETE", account(ben));

  expect(401, ben, "GET", kOwn);
  expect(404, ann, "GET", account(ben));
  expect(404, ann, "GET", "/v1.0/catalogs/" + id(2000));
  EXPECT_EQ(json(ann, kCatalog + "/users").length(), 1U);
  EXPECT_TRUE(json(ann, "/v1.0/catalogs?role=user")["catalogs"].table().empty());
}

TEST_F(AccountsTest, InviteWithinLimits) {
  const struct {
    int status;
    double code;
    std::string users;
  } cases[] = {
      {400, 1005, R"("+mailto:nobody")"},
      {400, 1005, R"("+mailto:a@b@c")"},
      {400, 1005, R"("+mailto:Ann@example.com")"},
      {400, 1005, R"("-mailto:ann@example.com")"},
      {400, 1005, R"("ben@example.com")"},
      {204, 0, R"("+mailto:ben@example.com")"},
      {204, 0, R"("+mailto:ben@example.com","-mailto:nobody@example.com")"},
      {400, 1014, R"("+mailto:a@b.example","+mailto:c@d.example","+mailto:e@f.example")"},
  };
  // The cases share one catalog, so ben is already invited when the seventh case names him again.
  for (auto& [status, code, users] : cases) {
    expect(status, ann, "POST", kCatalog, R"({"users":[)" + users + "]}");
    if (code != 0) EXPECT_EQ(json()["code"], Value(code)) << users;
  }
  // A refused list changes nothing.
  Table users = json(ann, kCatalog + "/users");
  // These are ann and ben, whose second invitation added no second entry. As an invitee he isn't
  // part of user_count.
  ASSERT_EQ(users.length(), 2U);
  EXPECT_EQ(onOneLine(users[2]), R"({email = "ben@example.com",role = "invitee",})");
  EXPECT_EQ(json(ann, kCatalog)["user_count"], Value(1));
}

}  // namespace
}  // namespace talvo::cloud
