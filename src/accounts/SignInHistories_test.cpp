// People sign in and out at random, while the service answers late or never, their tokens expire or
// are revoked, and the app is killed, which may damage their profiles on the disk. Whatever has
// happened, the last sign-in or sign-out counts once the network works again. Unless the app was
// killed, the device then has tokens of nobody but the current user. No request is ever sent in the
// name of somebody else.
//
// If a seed fails, this prints its steps: TEST_SEEDS=7 build/dev/accounts_test
// --gtest_filter='SignInHistories*'

#include <cmath>
#include <fstream>

#include "accounts/SignInFixture.h"
#include "accounts/ZuAccountService.h"
#include "accounts/ZuCatalogUrls.h"
#include "net/HxURI.h"
#include "testing/Seeds.h"
#include "testing/Simulated.h"
#include "util/Json.h"
#include "util/LkJsonDecoder.h"

namespace talvo {
namespace {

struct SignInHistory {
  explicit SignInHistory(uint64_t seed) : random(seed), world(seed) {
    start();
    auto address = ZuAccountService::getIvqAuthUrlP();
    address->runUntilDone();
    world.runFor(1);
  }
  void start() {
    device = &world.startProcess("phone");
    inside.emplace(device->main());
    addModulesForAccountsTo(device->process().modules());
    device->process().provide(std::make_shared<ServiceAccess>(cloud.access()));
    TalZuSetup::setupCredentials();
  }
  void end() {
    signIn = nullptr;
    signOuts.clear();
    EXPECT_THAT(device->end(), testing::IsEmpty()) << "still alive";
    inside.reset();
    if (testing::Test::HasFailure()) std::cout << world.consoles();
  }
  size_t pick(size_t count) { return random() % count; }

  std::mt19937_64 random;
  std::string told;
  sim::World world;
  Universe::Entered entered{world.startProcess("test").main()};
  cloud::SimulatedService cloud{world, {.folder = "", .accounts = {.tokenLifetime = 3600}}};
  const std::string people[2] = {"ann@example.com", "ben@example.com"};
  const std::string ids[2] = {cloud.signUp(people[0]).id, cloud.signUp(people[1]).id};
  sim::SimulatedProcess* device = nullptr;
  std::optional<Universe::Entered> inside;  // the device's main thread

  // What should be.

  std::optional<size_t> wanted;  // who has signed in last, and not out
  Promise<void> signIn;          // the last one
  std::string accessToken;       // of its session
  std::string refreshToken;
  bool isVoid = false;
  /// Whether the profile was damaged since. Only valid tokens can fetch it again.
  bool isDamaged = false;
  /// Whether the result of the last sign-in is known. It isn't after a kill.
  bool isKnown = true;
  bool wasKilled = false;
  /// The sign-outs, each with the refresh token that it has to end.
  std::vector<std::pair<Promise<std::string>, std::string>> signOuts;

  // What they do.

  void signInAs(size_t person) {
    const cloud::Client& client = cloud.client();
    const HttpResponse answer =
        cloud.answer({.method = "POST",
                      .url = "/identity/login/code?client_id=" + client.id +
                             "&redirect_uri=talvo://spindara&client_secret=" + client.secret,
                      .headers = {{"Content-Type", "application/x-www-form-urlencoded"}},
                      .body = "username=" + HxURI::escape(people[person]) + "&password=secret"});
    const std::string response(answer.headers["Location"]);
    const Table tokens =
        Json::to_value(HxURI::unescape(response.substr(response.find('=') + 1))).table();
    accessToken = tokens["access_token"].toText();
    refreshToken = tokens["refresh_token"].toText();
    // The view may report the same tokens twice.
    for (size_t times = 1 + pick(2); times > 0; times--) {
      runSteps(pick(2) * pick(40));
      signIn = ZuAccountService::storeNewIvqCredentialsP(accessToken, refreshToken);
    }
    wanted = person;
    isVoid = isDamaged = false;
    isKnown = true;
  }

  /// Kills the app and starts it again. Whoever is signed in at that moment stays signed in.
  void kill() {
    wasKilled = true;
    if (signIn && !signIn->isResolved()) isKnown = false;
    const std::string user = currentUser();
    signIn = nullptr;
    signOuts.clear();
    inside.reset();
    device->kill();
    if (pick(3) == 0) damageProfiles();
    start();
    wanted = std::nullopt;
    for (size_t person : {0, 1})
      if (ids[person] == user) wanted = person;
  }
  /// Damages what the device has stored of both users.
  void damageProfiles() {
    told += "\ndamaged";
    isDamaged = true;
    const size_t begin = pick(7) * 4096;
    for (const std::string& id : ids) {
      const std::string folder = device->disk().folders().paths.at("spindaraDocuments") + "/" + id;
      std::fstream file(folder + "/Catalog.zucat/database", std::ios::in | std::ios::out);
      file.seekp(static_cast<std::streamoff>(begin));
      file << std::string(8192, 'x');
    }
  }
  std::string currentUser() { return ZuAccountService::getCurrentUserId().value_or("nobody"); }

  /// Returns whether a refresh token is still valid.
  bool isGood(const std::string& token) {
    const cloud::Client& client = cloud.client();
    const HxURI::Query form{{"grant_type", "refresh_token"},
                            {"refresh_token", token},
                            {"client_id", client.id},
                            {"client_secret", client.secret}};
    return cloud
               .answer({.method = "POST",
                        .url = "/identity/token",
                        .body = HxURI::buildQueryString(form)})
               .status == 200;
  }
  void revokeTokens() {
    const cloud::Client& client = cloud.client();
    cloud.answer({.url = "/identity/logout?client_id=" + client.id +
                         "&client_secret=" + client.secret + "&access_token=" + accessToken});
    isVoid = true;
  }

  /// Asks the service whose token a request of the user has.
  void ask(ZuUser& user) {
    user.getP(ZuCatalogUrls::baseServerUrl() + "/v1.0/accounts/" + std::string(32, '0'))
        ->mapP(&LkJsonDecoder::decodeWebSafeJson_stripNullP)
        ->observeP([id = user.id()](const Outcome& owner) {
          if (owner.isData())
            EXPECT_THAT(owner[0].table()["id"].toText(), testing::EndsWith(id))
                << "Sent in the name of somebody else";
        })
        ->runUntilDone();
  }

  void spoilNetwork() {
    const char* paths[] = {"*/token", "*/logout", "*/accounts/*", "*"};
    cloud::Fault fault{.path = paths[pick(4)], .times = 1 + pick(3)};
    const size_t kind = pick(3);
    fault.losesRequest = kind == 0;
    fault.losesAnswer = kind == 1;
    if (kind == 2) fault.delay = 1 + static_cast<double>(pick(50));
    told += " on " + fault.path + " " + std::to_string(kind);
    cloud.faults().add(std::move(fault));
  }

  void step() {
    auto user = ZuAccountService::currentUser();
    const size_t act = pick(8);
    if (act == 1 || (act == 0 && !user)) {
      const size_t person = pick(4) / 3;
      told += "\nsign in " + people[person];
      signInAs(person);
    } else if (act == 0 && (!signIn || signIn->isResolved())) {
      told += "\nsign out";
      signOuts.emplace_back((*user)->logoutP(), isKnown ? refreshToken : "");
      wanted = std::nullopt;
    } else if (act < 4 && user) {
      const bool isLater = pick(2) == 0;  // when the access token has expired
      told += isLater ? "\nask later" : "\nask";
      if (isLater) world.runFor(4000);
      ask(**user);
    } else if (act == 4 && wanted && isKnown && pick(4) == 0) {
      told += "\ntokens are taken back";
      revokeTokens();
    } else if (act == 5) {
      told += "\ntrouble";
      spoilNetwork();
    } else if (act == 6 && pick(3) == 0) {
      told += "\nkilled";
      user.reset();
      kill();
    } else {
      const size_t kind = pick(6);
      if (kind > 3) {  // also in the middle of what takes no time
        const size_t steps = pick(200);
        told += "\n" + std::to_string(steps) + " steps";
        return runSteps(steps);
      }
      const double time = std::pow(10, static_cast<double>(kind) - 2);
      told += "\n" + std::to_string(time) + " s";
      world.runFor(time);
    }
  }

  void runSteps(size_t steps) {
    for (size_t i = 0; i < steps; i++)
      if (!world.step()) world.runFor(0.01);
  }

  void check() {
    told += "\nall is well";
    cloud.faults() = {};
    world.runFor(200);
    if (wanted && signIn && !signIn->outcome().isData()) wanted = std::nullopt;
    const auto user = ZuAccountService::currentUser();
    ASSERT_EQ(currentUser(), wanted ? ids[*wanted] : "nobody");
    if (user && isKnown) {
      HttpResult answer = (*user)->getP(ZuCatalogUrls::catalogsUrl());
      answer->runUntilDone();
      world.runUntil([&] { return answer->isResolved(); });
      EXPECT_EQ(answer->outcome().isData(), !isVoid) << answer->outcome().toText();
      Behavior<bool> isSignedIn = (*user)->hasValidConnectionToZuB();
      Behavior<std::string> email = (*user)->emailB();
      world.runFor(11);  // so long a session without tokens hopes for a sign-in
      EXPECT_EQ(isSignedIn->valueNow(), !isVoid);
      if (!isVoid || !isDamaged) EXPECT_EQ(email->valueNow(), people[*wanted]);
    }
    for (const auto& [id, tokens] : device->keychain().entries)
      EXPECT_TRUE(wasKilled || (user && id == (*user)->id())) << "Tokens are left";
    for (const auto& [signedOut, token] : std::exchange(signOuts, {}))
      if (signedOut->outcome().isData()) EXPECT_FALSE(isGood(token)) << "A sign-in goes on";
  }

  void run() {
    for (int round = 0; round < 5 && !testing::Test::HasFailure(); round++) {
      for (int i = 0; i < 20; i++) step();
      check();
    }
  }
};

TEST(SignInHistories, EndAsWasWishedLast) {
  for (uint64_t seed : seeds(20)) {
    SignInHistory history(seed);
    history.run();
    if (HasFailure()) std::cout << "seed " << seed << history.told << "\n";
    history.end();
    if (HasFailure()) break;
  }
}

}  // namespace
}  // namespace talvo
