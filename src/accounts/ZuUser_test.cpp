/*
 * Signs a user in to a simulated service and checks three things: requests get through, a sign-in
 * lasts until the user or the identity service ends it, and secrets go to no foreign server.
 * Access tokens last 3600 seconds here, so a test runs the world for 4000 seconds to make the next
 * request renew them. A fault decides how a matching request to the service ends, and
 * `device.serve` puts a server of the test at an address. The device's keychain is filled, broken
 * or searched directly.
 */
#include "accounts/ZuUser.h"

#include "accounts/LkOAuth2Impl.h"
#include "accounts/SignInFixture.h"
#include "accounts/ZuAccountService.h"
#include "accounts/ZuCatalogUrls.h"
#include "core/ModuleRegistry.h"
#include "net/HxURI.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "testing/Simulated.h"
#include "util/Json.h"
#include "util/LkIdGenerator.h"

namespace talvo {
namespace {

using testing::HasSubstr;
using testing::Not;

struct ZuUserTest : sim::Simulated {
  ZuUserTest() {
    addModulesForAccountsTo(device.process().modules());
    user = signIn(cloud, account);
  }
  void TearDown() override {
    user->close();
    user = nullptr;
    Simulated::TearDown();
  }

  // Shortens a result to its state and HTTP status, such as "data 200" or "error 401". If no table
  // with a status came, as after "error, Logged out", the whole outcome is the text.
  std::string statusOf(const HttpResult& result) {
    outcomeOf(result);
    const Outcome& outcome = result->outcome();
    if (!outcome[1].isTable()) return outcome.toText();
    return std::string(outcome.status()) + " " + outcome[1].table()["status_code"].toText();
  }
  size_t countServed(std::string_view path) {
    return static_cast<size_t>(std::ranges::count_if(cloud.served(), [&](const auto& served) {
      return served.request.url.find(path) != std::string::npos;
    }));
  }
  std::string catalogs() { return ZuCatalogUrls::catalogsUrl(); }
  /// Makes the app renew its tokens, which takes this long and ends with this status.
  void renewSlowly(int status, double seconds) {
    world.runFor(4000);
    cloud::Fault fault{.path = "*/token", .times = 1, .delay = seconds};
    if (status != 200) fault.answer = HttpResponse{.status = status};
    cloud.faults().add(fault);
    // This request starts the renewal. After the 2 seconds it is under way, and it stays so when
    // the function returns, as the tests pass delays of 5 and 30 seconds.
    user->getP(catalogs())->runUntilDone();
    world.runFor(2);
  }

  /// Returns whether the tokens of a sign-in are still valid.
  bool isGood(const cloud::User& signIn) {
    const cloud::Client& client = cloud.client();
    return cloud
               .answer({.method = "POST",
                        .url = "/identity/token",
                        .headers = {{"Content-Type", "application/x-www-form-urlencoded"}},
                        .body = HxURI::buildQueryString({{"grant_type", "refresh_token"},
                                                         {"refresh_token", signIn.refreshToken},
                                                         {"client_id", client.id},
                                                         {"client_secret", client.secret}})})
               .status == 200;
  }

  cloud::SimulatedService cloud{world, {.folder = "", .accounts = {.tokenLifetime = 3600}}};
  cloud::User account = cloud.signUp("ada@example.com", "secret", "Ada", "Example");
  Ref<ZuUser> user;
};

TEST_F(ZuUserTest, KnowsTheProfileAlsoOffline) {
  Behavior<std::string> name = user->firstNameB();
  EXPECT_EQ(name->valueNow(), "(unknown)");
  outcomeOf(user->clearCaches().refreshP());
  EXPECT_TRUE(world.runUntil([&] { return name->valueNow() == "Ada"; }));
  EXPECT_EQ(user->isCurrentUserB()->valueNow(), true);

  // Without a network, and with the caches empty, the refresh still has to succeed with the stored
  // profile. After the user is closed, the id alone must be enough to find it.
  device.reachability().set("unreachable");
  Promise<Value, Value> refreshed = user->clearCaches().refreshP();
  outcomeOf(refreshed);
  EXPECT_EQ(refreshed->outcome()[0].table()["email"], "ada@example.com");

  user->close();
  Promise<Value> stored = ZuAccountService::userInfoP(account.id);
  outcomeOf(stored);
  EXPECT_EQ(stored->outcome()[0].table()["email"], "ada@example.com");
}

TEST_F(ZuUserTest, CanBeMadeByAnyThreadWhileSigningOut) {
  device.process().modules().add("Maker", [id = user->id()](Module&) {
    HxRequestDispatcher::onMessage(
        "make", [id, followed = ZuAccountService::currentUserIdB()] { ZuUser::make(id)->close(); });
  });
  // Each round signs out one step later, after 0 to 29 steps, to meet the worker at different
  // points of its work.
  for (int steps = 0; steps < 30; steps++) {
    ZuAccountService::setCurrentUser(account.id);
    auto worker = make<HxWorkerThread>("Maker");
    outcomeOf(worker->threadIsReadyP());
    auto made = worker->requestP("make");
    made->runUntilDone();
    for (int i = 0; i < steps; i++) world.step();
    ZuAccountService::setCurrentUser({});
    EXPECT_EQ(outcomeOf(made), "data, true");
    worker->close();
  }
}

TEST_F(ZuUserTest, SharesOneRenewalOfItsTokens) {
  world.runFor(4000);  // the access token ends
  cloud.served().clear();
  device.process().modules().add("Asker", [id = user->id()](Module&) {
    HxRequestDispatcher::onMessage("ask", [id](std::string url) {
      return ZuUser::make(id)->getP(url)->mapDataP([](Value, Table info) { return info; });
    });
  });
  std::vector<Ref<HxWorkerThread>> others;
  for (const char* name : {"one", "other"}) others.push_back(make<HxWorkerThread>("Asker", name));
  std::vector<AnyPromise> results;
  // Three threads make 7 requests each, so 21 requests find the access token ended, and one
  // renewal has to serve them all.
  for (int i = 0; i < 7; i++) {
    results.push_back(user->getP(catalogs())->mapDataP([](Value, Table info) { return info; }));
    for (const auto& worker : others) results.push_back(worker->requestP("ask", {catalogs()}));
  }
  // All requests have to start before the first is waited for. Otherwise the later ones would find
  // a token that is renewed already.
  for (const AnyPromise& result : results) result->runUntilDone();
  for (const AnyPromise& result : results) {
    outcomeOf(result);
    EXPECT_EQ(result->outcome()[0].table()["status_code"], "200");
  }
  EXPECT_EQ(countServed("/identity/token"), 1);
  for (const auto& worker : others) worker->close();
}

TEST_F(ZuUserTest, StaysSignedInWhenTheAppIsKilled) {
  struct Held final : ModuleState {
    void releaseObjects() override {
      user = nullptr;
      answer = nullptr;
    }
    Ref<ZuUser> user;
    HttpResult answer;
  };
  std::minstd_rand random(1);
  constexpr int kLives = 40;
  for (int life = 1; life <= kLives; life++) {
    sim::SimulatedProcess& phone = world.startProcess("phone");
    Universe::Entered inside(phone.main());
    auto& held = phone.main().state<Held>();
    addModulesForAccountsTo(phone.process().modules());
    phone.process().provide(std::make_shared<ServiceAccess>(cloud.access()));
    TalZuSetup::setupCredentials();
    held.user = life == 1 ? signIn(cloud, account) : ZuUser::make(account.id);
    held.answer = held.user->getP(catalogs())->runUntilDoneP();
    if (life == 1 || life == kLives) {
      EXPECT_EQ(statusOf(held.answer), "data 200");
      EXPECT_EQ(held.user->hasValidConnectionToZuB()->valueNow(), true);
      world.runFor(4000);  // from now on the access token has ended
    } else {
      // Lives 2 to 39 are killed after 0 to 999 steps, perhaps in the middle of a renewal. If a
      // kill lost the tokens, the last life couldn't get its 200.
      for (auto steps = random() % 1000; steps > 0; steps--) world.step();
    }
    phone.kill();
  }
}

TEST_F(ZuUserTest, StaysSignedInUnlessTheIdentityServiceRefuses) {
  world.runFor(4000);
  // None of these says that the refresh token is invalid, so each fails the request but keeps the
  // sign-in. Since each fault works once, the request after the loop succeeds with the same
  // sign-in.
  for (int status : {403, 404, 408, 429, 503}) {
    cloud.faults().add({.path = "*/token", .times = 1, .answer = HttpResponse{.status = status}});
    EXPECT_THAT(statusOf(user->getP(catalogs())), testing::StartsWith("error")) << status;
    EXPECT_EQ(user->hasValidConnectionToZuB()->valueNow(), true);
  }
  EXPECT_EQ(statusOf(user->getP(catalogs())), "data 200");

  // The cloud service refuses the new token, too.
  world.runFor(4000);
  // The renewal gives a token that the service doesn't know. The app has to renew once more, and
  // the fault is used up by then.
  cloud.faults().add({.path = "*/token",
                      .times = 1,
                      .answer = HttpResponse{.body = std::string(R"({"access_token":"void"})")}});
  EXPECT_EQ(statusOf(user->getP(catalogs())), "data 200");

  world.runFor(4000);
  cloud.faults().add({.path = "*/token", .times = 1, .answer = HttpResponse{.status = 400}});
  Behavior<bool> isSignedIn = user->hasValidConnectionToZuB();
  statusOf(user->getP(catalogs()));
  EXPECT_TRUE(world.runUntil([&] { return device.keychain().entries.empty(); }));
  EXPECT_EQ(isSignedIn->valueNow(), false);
  EXPECT_EQ(statusOf(user->getP(catalogs())), "error, Logged out");
}

TEST_F(ZuUserTest, GivesItsSecretsToNobodyElse) {
  std::string heard;
  HttpResponse lure;  // what foreign servers answer
  const std::string foreign[] = {"https://elsewhere.example", "http://api.localhost",
                                 "https://api.localhost:8443"};
  for (const std::string& server : foreign)
    device.serve(server, [&](const HttpRequest& request) {
      heard += request.url + " " + std::string(request.body.view());
      for (const auto& [name, value] : request.headers) heard += " " + value;
      return lure;
    });
  // The service redirects all requests for one URL.
  std::string trap;
  HttpResponse redirect;
  size_t caught = 0;
  // Takes the service's place: a URL that contains `trap` is redirected, and others are passed on.
  // `caught` makes sure that no case passes because its request was never sent.
  device.serve(cloud.url(), [&](const HttpRequest& request) {
    if (request.url.find(trap) == std::string::npos) return cloud.answer(request);
    caught++;
    HttpResponse answer = redirect;
    const std::string to(answer.headers["Location"]);
    answer.headers = {{"Location", to + request.url.substr(cloud.url().size())}};
    return answer;
  });

  const std::string photo = catalogs() + "/photo", token = cloud.url() + "/identity/token";
  LkOAuth2Session& session = user->session();
  // Each entry pairs a part of a URL with a call that sends a secret there. To reach "/token" by a
  // plain request, the access token is first made invalid.
  const struct {
    const char* trap;
    std::function<AnyPromise()> ask;
  } requests[] = {
      {"/photo", [&] { return user->getP(photo); }},
      {"/photo", [&] { return user->putP(photo, "{}", {.requestMethod = "POST"}); }},
      {"/accounts/0", [&] { return ZuAccountService::getIvqAuthUrlP(); }},
      {"/accounts/0",
       [&] {
         return ZuAccountService::storeNewIvqCredentialsP(account.accessToken,
                                                          account.refreshToken);
       }},
      {"/token",
       [&] {
         session.storeTokensP(account.refreshToken, "void");
         return user->getP(catalogs());
       }},
      {"/token", [&] { return LkOAuth2Impl::fetchIvqTokensP("C0DE", cloud.url() + "/identity"); }},
      {"/token", [&] { return ZuUser::getAccessTokenRefreshTokenFromIvqP(token, "code=C0DE"); }},
      {"/exchange", [&] { return session.exchangeAccessTokenP(); }},
      {"/logout", [&] { return session.logoutP(); }},
  };
  // "//elsewhere.example" takes over the scheme of the redirected request. In the last one, the
  // part before the "@" is a user name, and the host is elsewhere.example.
  const std::string places[] = {foreign[0], "//elsewhere.example", foreign[1], foreign[2],
                                "https://api.localhost@elsewhere.example"};
  const std::string stranger(32, 'b');
  // Foreign servers try a 401 that names another sign-in page, a redirect back to the service, and
  // a success with a stranger's id and tokens. Neither the current user nor the identity address
  // may change by it.
  const HttpResponse lures[] = {
      {.status = 401,
       .headers = {{"WWW-Authenticate",
                    "Bearer auth_url=\"https://elsewhere.example/authorize\""}}},
      {.status = 307, .headers = {{"Location", catalogs()}}},
      {.body = R"({"access_token":"a","refresh_token":"r","id":")" + stranger + "\"}"}};
  // "Bearer" also finds tokens that were renewed meanwhile, whose text the test doesn't know. The
  // client's secret may look different in a form, so its escaped text is searched for, too.
  const std::string secrets[] = {"Bearer",
                                 account.accessToken,
                                 account.refreshToken,
                                 "C0DE",
                                 HxURI::escape(cloud.client().secret),
                                 cloud.client().secret};
  for (const auto& [trapped, ask] : requests)
    for (int status : {301, 302, 303, 307, 308})
      for (const std::string& place : places)
        for (const HttpResponse& answer : lures) {
          session.storeTokensP(account.refreshToken, account.accessToken);
          trap = trapped;
          redirect = {.status = status, .headers = {{"Location", place}}};
          lure = answer;
          caught = 0;
          outcomeOf(ask());
          EXPECT_GT(caught, 0);
          EXPECT_NE(ZuAccountService::getCurrentUserId(), stranger);
          EXPECT_EQ(ZuAccountService::getIvqBaseUrl(), cloud.url() + "/identity");
          for (const std::string& secret : secrets)
            ASSERT_THAT(heard, Not(HasSubstr(secret)))
                << trapped << " " << status << " " << place << " " << answer.status;
          heard.clear();
        }

  // Links in a response. The failed sign-ins have ended the previous one.
  trap = "nothing";
  const cloud::User again = cloud.signUp("ada@elsewhere.example");
  session.storeTokensP(again.refreshToken, again.accessToken);
  lure = lures[0];
  // Here the app asks the foreign server itself, so the URL has to be absolute, which leaves out
  // "//elsewhere.example". The request may arrive, but without the token, and the foreign 401
  // mustn't end the user's sign-in.
  for (const std::string& place : places)
    if (place.starts_with("http")) EXPECT_EQ(statusOf(user->getP(place + "/photo")), "error 401");
  EXPECT_THAT(heard, HasSubstr("/photo"));
  EXPECT_THAT(heard, Not(HasSubstr(again.accessToken)));
  EXPECT_EQ(statusOf(user->getP(catalogs())), "data 200");
  EXPECT_EQ(user->hasValidConnectionToZuB()->valueNow(), true);
}

TEST_F(ZuUserTest, AsksForANewSignInWhenTheKeychainHasNoTokens) {
  // Nothing, broken JSON, a number, and an access token without a refresh token: none can be
  // renewed. Signing out then reports missing tokens but still removes the entry.
  for (const char* kept : {"", "{", "7", R"({"access_token":"a"})"}) {
    const std::string id = LkIdGenerator::uuidInLowercaseHex();
    device.keychain().entries[id] = kept;
    Ref<ZuUser> other = ZuUser::make(id);
    Behavior<bool> isSignedIn = other->hasValidConnectionToZuB();
    world.runFor(11);
    EXPECT_EQ(isSignedIn->valueNow(), false) << kept;
    Promise<std::string> signedOut = other->logoutP();
    outcomeOf(signedOut);
    EXPECT_TRUE(LkOAuth2Session::isWithoutTokens(signedOut->outcome()));
    world.runFor(1);
    EXPECT_FALSE(device.keychain().entries.contains(id));
    other->close();
  }
}

TEST_F(ZuUserTest, StaysSignedInThoughTheKeychainIsLockedAtFirst) {
  const cloud::User locked = cloud.signUp("ben@example.com");
  device.keychain().entries[locked.id] = R"({"access_token":")" + locked.accessToken +
                                         R"(","refresh_token":")" + locked.refreshToken + R"("})";
  device.keychain().fault = "The keychain is locked";
  Ref<ZuUser> other = ZuUser::make(locked.id);
  Behavior<bool> isSignedIn = other->hasValidConnectionToZuB();
  world.runFor(5);
  // A keychain that can't be read isn't an empty one. Once it opens, its tokens are used, and no
  // new sign-in is needed.
  device.keychain().fault = "";
  EXPECT_EQ(statusOf(other->getP(catalogs())), "data 200");
  EXPECT_EQ(isSignedIn->valueNow(), true);
  other->close();
}

TEST_F(ZuUserTest, StaysSignedInThoughAnEarlierSignOutIsSlow) {
  for (int status : {200, 503}) {
    SCOPED_TRACE(status);
    const cloud::User earlier = cloud.signUp("ada" + std::to_string(status) + "@example.com");
    user->session().storeTokensP(earlier.refreshToken, earlier.accessToken);
    // The sign-out meets this renewal, which may bring tokens that have to be ended as well. The
    // new sign-in comes after about 4 of the 30 seconds, and mustn't be ended in their place.
    renewSlowly(status, 30);
    Promise<std::string> signedOut = user->logoutP();
    world.runFor(2);
    user->session().storeTokensP(account.refreshToken, account.accessToken);
    EXPECT_EQ(outcomeOf(signedOut), "data, done");
    EXPECT_EQ(statusOf(user->getP(catalogs())), "data 200");
    EXPECT_FALSE(isGood(earlier));
  }
  // The keychain may be slow, too, such as one that asks for its own password.
  const std::string id = LkIdGenerator::uuidInLowercaseHex();
  const cloud::User earlier = cloud.signUp("ben@example.com");
  device.keychain().entries[id] =
      Json::to_string(Table{{"access", earlier.accessToken}, {"refresh", earlier.refreshToken}});
  Ref<ZuUser> other = ZuUser::make(id);
  // Starts before the old tokens have been read. The sign-out has to end those of the keychain and
  // not those that are stored right after it.
  Promise<std::string> signedOut = other->logoutP();
  other->session().storeTokensP(account.refreshToken, account.accessToken);
  EXPECT_EQ(outcomeOf(signedOut), "data, done");
  EXPECT_EQ(statusOf(other->getP(catalogs())), "data 200");
  EXPECT_FALSE(isGood(earlier));
  EXPECT_TRUE(isGood(account));
  other->close();
}

TEST_F(ZuUserTest, SignsOutHoweverARenewalUnderWayEnds) {
  // The renewal ends with new tokens, a refusal or a failure. About 3 of its 5 seconds have passed
  // when the keychain is checked, so the entry has to go before the renewal ends, which mustn't
  // bring it back.
  for (int status : {200, 400, 503}) {
    SCOPED_TRACE(status);
    const cloud::User now = cloud.signUp("ada" + std::to_string(status) + "@example.com");
    user->session().storeTokensP(now.refreshToken, now.accessToken);
    renewSlowly(status, 5);
    Promise<std::string> signedOut = user->logoutP();
    world.runFor(1);
    EXPECT_TRUE(device.keychain().entries.empty()) << "in case the app is closed now";
    EXPECT_EQ(outcomeOf(signedOut), "data, done");
    EXPECT_FALSE(isGood(now));
    // Still true, even after the 400: a sign-out that was asked for isn't reported as a lost
    // connection.
    EXPECT_EQ(user->hasValidConnectionToZuB()->valueNow(), true);
    EXPECT_TRUE(device.keychain().entries.empty());
  }
}

TEST_F(ZuUserTest, SignsOut) {
  world.runFor(10);
  // Holds the profile back for 5 seconds, so that it comes after the sign-out. It must not replace
  // the mark that the profile is deleted.
  cloud.faults().add({.path = "*/accounts/*", .times = 1, .delay = 5});
  user->refreshP();
  world.runFor(1);
  EXPECT_EQ(outcomeOf(user->logoutP()), "data, done");
  world.runFor(10);  // now the profile has come
  Promise<Value> profile = user->userInfoP();
  outcomeOf(profile);
  EXPECT_EQ(profile->outcome()[0].table()["_deleted"], true);
  EXPECT_FALSE(ZuAccountService::getCurrentUserId());
  EXPECT_TRUE(device.keychain().entries.empty());
  EXPECT_EQ(cloud.answer(account.request("GET", "/v1.0/catalogs")).status, 401);

  const std::string next(32, 'b');
  ZuAccountService::setCurrentUser(next);
  outcomeOf(user->logoutP());
  EXPECT_EQ(ZuAccountService::getCurrentUserId(), next);
}

TEST_F(ZuUserTest, KeepsNoTokensOfASignInThatFails) {
  outcomeOf(user->logoutP());
  const cloud::User next = cloud.signUp("ben@example.com");
  // The disk fails from the start, so the sign-in can't be completed. It works again before the
  // check, so that anything stored late would show.
  device.disk().faults = {.worksFor = 0};
  auto signedIn = ZuAccountService::storeNewIvqCredentialsP(next.accessToken, next.refreshToken);
  EXPECT_THAT(outcomeOf(signedIn), testing::StartsWith("error"));
  device.disk().faults = {};
  world.runFor(1);
  EXPECT_FALSE(ZuAccountService::getCurrentUserId());
  EXPECT_TRUE(device.keychain().entries.empty());
}

TEST_F(ZuUserTest, GetsTokensForAForm) {
  std::string answer = R"({"access_token":"a","refresh_token":"r"})";
  // Answers only the exact form with 200, so the first result also shows how the form was sent.
  // `answer` is read anew for each request: without a refresh token, even a 200 is an error.
  device.serve("https://id.example", [&](const HttpRequest& request) {
    const bool isWell = request.method == "POST" && request.body.view() == "code=7";
    return HttpResponse{.status = isWell ? 200 : 400, .body = answer};
  });
  auto ask = [&] {
    return outcomeOf(
        ZuUser::getAccessTokenRefreshTokenFromIvqP("https://id.example/token", "code=7"));
  };
  EXPECT_EQ(ask(), "data, a, r");
  answer = R"({"access_token":"a"})";
  EXPECT_EQ(ask(), "error, The identity service has sent no tokens");
}

}  // namespace
}  // namespace talvo
