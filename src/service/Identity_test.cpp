#include "service/ServiceFixture.h"

namespace talvo::cloud {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

struct IdentityTest : ServiceFixture {
  const std::string kAsked = "?client_id=talvo&redirect_uri=talvo%3a%2f%2fspindara&locale=en_US";

  int ask(const std::string& method, const std::string& url, std::string form = {},
          HttpHeaders headers = {}) {
    headers.add("Content-Type", "application/x-www-form-urlencoded");
    response = service->answer({.method = method,
                                .url = "https://api.localhost/identity" + url,
                                .headers = std::move(headers),
                                .body = std::move(form)});
    return response.status;
  }
  /// Returns a parameter of the address to which the latest response redirects.
  std::string sentBack(std::string_view name) {
    std::string_view address = response.headers["Location"];
    EXPECT_THAT(address, StartsWith("talvo://spindara?"));
    HttpRequest request{.method = "GET", .url = std::string(address), .headers = {}, .body = {}};
    return Exchange(request).query(name);
  }
  std::string secrets() { return "client_id=talvo&client_secret=" + secret; }
  int refresh(const std::string& token) {
    return ask("POST", "/token",
               "grant_type=refresh_token&refresh_token=" + token + "&" + secrets());
  }
};

TEST_F(IdentityTest, TellsClientsWhereToSignIn) {
  response = service->answer({.method = "GET",
                              .url = "/v1.0/accounts/" + std::string(32, '0'),
                              .headers = {{"Authorization", "Bearer"}},
                              .body = {}});
  EXPECT_EQ(response.status, 401);
  EXPECT_EQ(response.headers["WWW-Authenticate"],
            "Bearer auth_url=\"https://api.localhost/identity/authorize?client_id=SpindaraTest1\"");
}

TEST_F(IdentityTest, SignsInOnlyWithThePassword) {
  EXPECT_EQ(ask("GET", "/authorize" + kAsked), 200);
  EXPECT_THAT(std::string(response.body.view()), HasSubstr("<form method=\"post\">"));
  EXPECT_EQ(ask("POST", "/authorize" + kAsked, "username=ann%40example.com&password=wrong"), 200);
  EXPECT_EQ(ask("POST", "/authorize" + kAsked, "username=nobody%40example.com&password="), 200);
  EXPECT_EQ(ask("POST", "/authorize" + kAsked, "cancel=1&username=&password="), 302);
  EXPECT_EQ(sentBack("error_reason"), "user_denied");
  EXPECT_EQ(ask("POST", "/authorize" + kAsked, "username=Ann%40Example.com&password=secret"), 302);
  EXPECT_EQ(sentBack("code").size(), 32);

  // People are redirected to no other address.
  for (const char* asked : {"?client_id=talvo&redirect_uri=https%3a%2f%2fevil.example",
                            "?client_id=other&redirect_uri=talvo%3a%2f%2fspindara",
                            "?client_id=talvo&redirect_uri=talvo%3a%2f%2fspindara.evil.example"})
    for (const char* method : {"GET", "POST"})
      EXPECT_EQ(ask(method, std::string("/authorize") + asked,
                    "username=ann%40example.com&password=secret"),
                400);
}

TEST_F(IdentityTest, GivesTokensOnceForASignedCode) {
  secret = "6ba7b810-secret";
  start();
  EXPECT_EQ(ask("POST", "/authorize" + kAsked, "username=ann%40example.com&password=secret"), 302);
  std::string code = sentBack("code");
  const std::string signedText =
      "POST&https://api.localhost/identity/token&client_id%3dtalvo%26client_secret%3d6ba7b810%252d"
      "secret%26code%3d" +
      code +
      "%26grant_type%3dauthorization_code%26oauth_consumer_key%3dtalvo%26oauth_nonce%3da%252d1%26"
      "oauth_signature_method%3dHMAC%252dSHA1%26oauth_timestamp%3d812345678%26oauth_version%3d1%"
      "252e0";
  auto headers = [&](const std::string& key) {
    return HttpHeaders{
        {"Authorization",
         R"(OAuth realm="", oauth_consumer_key="talvo", oauth_signature_method="HMAC-SHA1", )"
         R"(oauth_signature=")" +
             HxDigest::hmac(signedText, "SHA1", key).hex +
             R"(", oauth_timestamp="812345678", oauth_nonce="a-1", oauth_version="1.0")"}};
  };
  // Signing out with anything but an access token ends no other session.
  EXPECT_EQ(ask("POST", "/authorize" + kAsked, "username=ann%40example.com&password=secret"), 302);
  EXPECT_EQ(ask("GET", "/logout?" + secrets() + "&access_token=" + sentBack("code")), 200);
  const std::string form = "grant_type=authorization_code&code=" + code + "&" + secrets();
  EXPECT_EQ(ask("POST", "/token", form), 400);
  EXPECT_EQ(ask("POST", "/token", form, headers("guessed&")), 400);
  EXPECT_EQ(ask("POST", "/token", form, headers("6ba7b810%2dsecret&")), 200);
  expect(200, {.id = {}, .accessToken = json()["access_token"].toText(), .refreshToken = {}}, "GET",
         "/v1.0/catalogs");
  EXPECT_EQ(ask("POST", "/token", form, headers("6ba7b810%2dsecret&")), 400);
}

TEST_F(IdentityTest, MakesAccounts) {
  const std::string create = "/authorize" + kAsked + "&idp_flow=create_account";
  const std::string form = "username=ben%40example.com&password=p%26w&first_name=Ben&last_name=Hur";
  EXPECT_EQ(ask("POST", create, form), 302);
  EXPECT_EQ(ask("POST", create, form), 200);
  EXPECT_THAT(std::string(response.body.view()), HasSubstr("has an account already"));
  EXPECT_EQ(ask("POST", "/login/code" + kAsked + "&client_secret=" + secret,
                "username=ben%40example.com&password=p%26w"),
            302);
  Table tokens = LkJsonDecoder::decodeWebSafeJson(sentBack("page_login_response")).table();
  User ben{.id = {}, .accessToken = tokens["access_token"].toText(), .refreshToken = {}};
  Table profile = json(ben, "/v1.0/accounts/" + std::string(32, '0'));
  EXPECT_EQ(profile["full_name"], Value("Ben Hur"));
  EXPECT_EQ(profile["status"], Value("created"));
  EXPECT_EQ(json(ben, "/v1.0/accounts/" + ann.id)["status"], Value()) << "not his own";
}

TEST_F(IdentityTest, RefreshesTokensUntilSignedOut) {
  world.runFor(24 * 60 * 60);
  expect(401, ann, "GET", "/v1.0/catalogs");
  EXPECT_EQ(refresh("wrong"), 400);
  for (int times = 0; times < 2; times++) EXPECT_EQ(refresh(ann.refreshToken), 200);
  User later = ann;
  later.accessToken = json()["access_token"].toText();
  expect(200, later, "GET", "/v1.0/catalogs");

  // After the secret has changed, the earlier one is still valid.
  std::string earlier = std::exchange(secret, "00000000-9dad-11d1-80b4-00c04fd430c8");
  start();
  EXPECT_EQ(refresh(ann.refreshToken), 200);
  std::swap(secret, earlier);
  EXPECT_EQ(refresh(ann.refreshToken), 200);
  secret = "guessed";
  EXPECT_EQ(refresh(ann.refreshToken), 400);
  EXPECT_EQ(ask("GET", "/logout?" + secrets() + "&access_token=" + ann.accessToken), 400);
  secret = earlier;

  // An expired token can end its session too.
  EXPECT_EQ(ask("GET", "/logout?" + secrets() + "&access_token=" + ann.accessToken), 200);
  expect(401, later, "GET", "/v1.0/catalogs");
  EXPECT_EQ(refresh(ann.refreshToken), 400);
}

TEST_F(IdentityTest, KeepsNoSecretInTheClear) {
  service->signUp("ben@example.com", "correct horse battery");
  service->close();
  Files& files = device.disk();
  for (const char* name : {"/service/service.db", "/service/service.db-wal"}) {
    std::string path = device.disk().root() + name;
    if (!files.attributes(path)) continue;
    std::string bytes = files.read(path);
    EXPECT_THAT(bytes,
                testing::Not(testing::AnyOf(HasSubstr(ann.accessToken), HasSubstr(ann.refreshToken),
                                            HasSubstr(secret), HasSubstr("correct horse"))));
  }
}

}  // namespace
}  // namespace talvo::cloud
