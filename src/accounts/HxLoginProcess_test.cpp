/*
 * Tests the sign-in against a simulated cloud service. The fixture sets up a device with login
 * pages and app credentials, and makes a process for the service's base URL. Most tests then pass
 * in an address and compare the resulting step as text, or look into the page that a step
 * contains. The last test goes the whole way from signing up, through a code and its tokens, to a
 * stored account.
 */
#include "accounts/HxLoginProcess.h"

#include "accounts/IdentityUrls.h"
#include "accounts/LoginPagesFixture.h"
#include "accounts/SignInFixture.h"
#include "accounts/TalZuSetup.h"
#include "accounts/ZuAccountService.h"
#include "net/HxURI.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::HasSubstr;
using testing::Not;
using Step = HxLoginProcess::Step;

struct HxLoginProcessTest : sim::Simulated {
  // The order matters. The credentials must exist before a page is translated, since its script
  // contains the client secret. The sign-in URL is fetched before the process is made, because a
  // process keeps the base URL it is given.
  HxLoginProcessTest() {
    addModulesForAccountsTo(device.process().modules());
    device.process().provide(std::make_shared<ServiceAccess>(cloud.access()));
    addLoginPages();
    TalZuSetup::setupCredentials();
    outcomeOf(ZuAccountService::getIvqAuthUrlP());
    process = make<HxLoginProcess>(ZuAccountService::getIvqBaseUrl());
  }
  void TearDown() override {
    // Releases the process while the simulation it was made in still exists.
    process = nullptr;
    Simulated::TearDown();
  }
  // For an action without a page this returns the action's name, so a failed match shows what came
  // instead.
  std::string pageOf(const HxLoginProcess::Action& action) {
    return action.name == "html" ? action.first.toText() : action.name;
  }
  /// Returns the result as "data, service, loads, isError, action, values".
  std::string answerTo(const std::string& address) {
    return outcomeOf(process->webViewDidStartLoadP(address));
  }
  // Escapes the value, which the process unescapes again, so that quotes or an "&" in JSON don't
  // split the query.
  static std::string backWith(const char* parameter, const std::string& value) {
    return "talvo://spindara?" + std::string(parameter) + "=" + HxURI::escape(value);
  }

  // Initialized before the constructor's body, which already asks it for its access.
  cloud::SimulatedService cloud{world};
  Ref<HxLoginProcess> process;
};

TEST_F(HxLoginProcessTest, ShowsOnlyTheAppsOwnPages) {
  const std::string page = pageOf(process->translatePage("ivq_workflow_zorva"));
  EXPECT_THAT(page, HasSubstr("<h1>Sign in</h1>"));
  EXPECT_THAT(page, HasSubstr("setZorvaLoginFormSubmitUrl(\"https://api.localhost/identity/login/"
                              "code?client_id=talvo&redirect_uri=talvo://spindara&locale=en_US"));
  EXPECT_THAT(page, Not(HasSubstr("setUserId(\"")));
  EXPECT_EQ(process->reloadUrl(), "ivq_workflow_zorva");

  // The file has to exist, so that it is refused for its name and not because it is missing.
  LkFileUtils::replaceFile(LkPathUtils::getStandardFilePath("Resources") + "/secret.html", "secret")
      .valuesOrThrow();
  // The last one begins with "ivq_" and is taken for a bare name; the others are parsed as URLs.
  for (const char* address : {"resource:///../../etc/passwd", "resource:///secret.html",
                              "resource:///ivq_/../secret.html", "ivq_../secret"})
    EXPECT_EQ(process->translatePage(address).name, "url") << address;
  // The failed lookups have also replaced the page that was shown before.
  EXPECT_EQ(process->reloadUrl(), "ivq_workflow");
}

TEST_F(HxLoginProcessTest, FillsInWhatCameFromAnywhereSafely) {
  // The address isn't the redirect address, yet its user name is remembered and ends up in the
  // next page.
  answerTo("https://elsewhere.example/?lastKnownUserId=" +
           HxURI::escape("\"</script><script>alert(1)"));
  const std::string page = pageOf(process->translatePage("ivq_workflow_zorva"));
  EXPECT_THAT(page, HasSubstr(R"js(setUserId("\"\u003c/script>\u003cscript>alert(1)");)js"));
  EXPECT_THAT(page, Not(HasSubstr("</script><script>alert")));
}

TEST_F(HxLoginProcessTest, FillsInAllTextsOfAPage) {
  // The first marker has no parenthesis right after its closing quote, so it must stay as it is,
  // and the search must still find the second. Only the beginning is compared, because a script
  // follows.
  EXPECT_THAT(process->translateHTML(R"(ZSTR("$$$/A=A" + b) ZSTR("$$$/Login/Both=Cats & dogs"))"),
              testing::StartsWith(R"(ZSTR("$$$/A=A" + b) Cats &amp; dogs)"));
}

TEST_F(HxLoginProcessTest, SaysWhatTheViewIsToDo) {
  const std::string tokens = R"({"access_token":"A","refresh_token":"R+"})";
  // The expected texts leave out the leading "data, " and may leave out trailing values. A service
  // that the address doesn't name appears as "nil".
  struct {
    std::string address, expected;
  } cases[] = {
      {"https://id.example/authorize?authentication_service=google&a=&b",
       "google, true, false, nothing"},
      {backWith("error_reason", "user_denied"), "nil, false, false, cancel"},
      {backWith("error_reason", "other"), "nil, false, false, failure"},
      {backWith("page_login_response", tokens) + "&code=c", "nil, false, false, success, A, R+"},
      {backWith("page_login_response", R"({"error":"No \"such\" user"})"),
       R"js(nil, true, true, javascript, set_status("No \"such\" user");)js"},
      {backWith("page_login_response", R"({"error":"Old","jump":"https://id.example/new"})"),
       "nil, true, true, url, https://id.example/new"},
      {backWith("page_login_response", R"({"error":"Old","jump":"file:///etc/passwd"})"),
       R"js(nil, true, true, javascript, set_status("Old");)js"},
      {backWith("page_login_response", "{"), "nil, true, true, failure"},
      {backWith("page_reset_password_response", R"({"status":"UNKNOWN"})"),
       R"js(nil, true, true, javascript, set_status("UNKNOWN");)js"},
      {backWith("page_reset_password_response", "{}"),
       R"js(nil, true, true, javascript, set_status("");)js"},
  };
  for (const auto& [address, expected] : cases)
    EXPECT_THAT(answerTo(address), testing::StartsWith("data, " + expected)) << address;

  // One address carries both the status and the user name, and the page in the answer must already
  // contain the name, with "%40" turned into "@".
  const std::string sent =
      answerTo(backWith("page_reset_password_response", R"({"status":"EMAIL_SENT"})") +
               "&lastKnownUserId=ada%40example.com");
  EXPECT_THAT(sent, HasSubstr("setUserId(\"ada@example.com\")"));
  EXPECT_EQ(process->reloadUrl(), "ivq_workflow_zorva_recovery");
}

TEST_F(HxLoginProcessTest, SendsPeopleNowhereThatOthersCouldReadTheirPassword) {
  // Plain HTTP is accepted for the device itself but not for another host. In the fourth case
  // "localhost" stands before the "@", so it is user information and the host is id.example.
  for (auto [url, isTaken] : {std::pair{"https://id.example/authorize", true},
                              {"http://127.0.0.1:8080/identity/authorize", true},
                              {"http://id.example/authorize", false},
                              {"http://localhost@id.example/authorize", false},
                              {"file:///authorize", false}}) {
    // The second parameter checks that the URL ends at its own closing quote.
    const Table info{{"WWW-Authenticate", "Bearer auth_url=\"" + std::string(url) + "\", a=\"b\""}};
    EXPECT_EQ(IdentityUrls::authUrlIn(info),
              isTaken ? std::optional<std::string>(url) : std::nullopt);
  }
}

TEST_F(HxLoginProcessTest, GetsTokensForACode) {
  // Somebody signs up at the identity service's page.
  HttpResponse answer = cloud.answer(
      {.method = "POST",
       .url = IdentityUrls::createAccountUrl(ZuAccountService::getIvqBaseUrl()),
       .headers = {{"Content-Type", "application/x-www-form-urlencoded"}},
       .body = std::string("username=ada%40example.com&password=secret&first_name=Ada")});
  const std::string back(answer.headers["Location"]);
  // Keeps the promise itself, because the tokens are needed below as values and not just as text.
  Step step = process->webViewDidStartLoadP(back);
  EXPECT_THAT(outcomeOf(step), HasSubstr("success"));
  EXPECT_THAT(answerTo(back), HasSubstr("failure"));  // a code is good once

  using namespace ZuAccountService;
  Behavior<std::string> name = currentUserFullNameB();
  EXPECT_EQ(name->valueNow(), "(not logged in)");
  const Outcome& tokens = step->outcome();
  EXPECT_EQ(outcomeOf(storeNewIvqCredentialsP(tokens[4].toText(), tokens[5].toText())),
            "data, true");
  // The name may come later than the stored tokens, so the world runs until the behavior shows it.
  EXPECT_TRUE(world.runUntil([&] { return name->valueNow() == "Ada"; }));
  EXPECT_EQ(outcomeOf(getCurrentUserAccessTokenP()), "data, " + tokens[4].toText());
  EXPECT_THAT(outcomeOf(storeNewIvqCredentialsP("wrong", "wrong")), testing::StartsWith("error"));
  // The refused tokens have also ended the sign-in that worked before.
  EXPECT_EQ(getCurrentUserId(), std::nullopt);
}

}  // namespace
}  // namespace talvo
