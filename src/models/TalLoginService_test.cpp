/*
 * Tests the sign-in from the host's side: forms and addresses of web pages go in, and the texts
 * that the view was told come out. `AccountFixture` provides the simulated cloud and device, the
 * view and helpers such as `submit` and `hears`. The tests cover new accounts, failures and
 * retries, a lost network, events from another screen, and what is left in logs and files.
 */
#include "models/TalLoginService.h"

#include "accounts/ZuAccountService.h"
#include "models/AccountFixture.h"
#include "net/HxURI.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"
#include "util/Json.h"

namespace talvo {
namespace {

using namespace TalLoginService;

struct TalLoginServiceTest : AccountFixture {};

TEST_F(TalLoginServiceTest, GivesANewAccountItsLibrary) {
  initLogin(view);
  ASSERT_TRUE(hears("ivq_workflow.html")) << view->told;
  // The form's fields are encoded as in an address, so %40 stands for "@". The first name
  // reappears below in the name of the library.
  submit("setZorvaCreateAccountUrl", "username=ada%40example.com&password=s&first_name=Ada");
  ASSERT_TRUE(hears("new account")) << view->told;

  const std::string ada = *ZuAccountService::getCurrentUserId();
  // The default library is stored under a key that contains the user's id, so accounts on one
  // device don't share it.
  EXPECT_EQ(LkPrefs::get("CurrentCatalogFor" + ada), Value(*view->libraryId));
  Ref<ZuUser> user = ZuUser::make(ada);
  outcomeOf(ZuCatalogList::catalogsP(*user));
  Ref<HxModel> libraries = TalZuAccountService::libraryListModel();
  EXPECT_TRUE(shows(libraries, "name = \"Ada's Library\""));
  libraries->close();

  hasValidLogin(view);
  EXPECT_TRUE(world.runUntil([&] { return view->validUser == ada; }));
  // After another sign-in, the account isn't new any more.
  outcomeOf(user->clearCaches().refreshP());
  world.runFor(1);
  initLogin(view);
  EXPECT_TRUE(hears("signed in")) << view->told;
}

TEST_F(TalLoginServiceTest, LetsPeopleTryAgain) {
  cloud.signUp("ada@example.com", "right");
  initLogin(view, "zorvaId");
  ASSERT_TRUE(hears("ivq_workflow_zorva.html"));
  // A wrong password is answered inside the page, by a script, and doesn't end the sign-in.
  submit("setZorvaLoginFormSubmitUrl", "username=ada%40example.com&password=wrong");
  EXPECT_TRUE(hears("set_status(\"The address or the password is wrong.\");")) << view->told;
  webViewDidStartLoad(view, "talvo://spindara?error_reason=user_denied");
  EXPECT_TRUE(hears("failed"));
  // The service fails to say to whom the tokens belong.
  cloud.faults().add(
      {.path = "/v1.0/accounts/*", .times = 1, .answer = HttpResponse{.status = 500}});
  // Erases the earlier "failed", which would otherwise satisfy the next check at once.
  view->told = "";
  submit("setZorvaLoginFormSubmitUrl", "username=ada%40example.com&password=right");
  EXPECT_TRUE(hears("failed")) << view->told;
  // The fault was set for one request, so the same form now succeeds. It also shows that a failure
  // leaves the process in place.
  submit("setZorvaLoginFormSubmitUrl", "username=ada%40example.com&password=right");
  EXPECT_TRUE(hears("new account")) << view->told;

  // Signing out brings back the first page without another `initLogin`, because the watch on the
  // user is still active.
  outcomeOf(TalZuAccountService::logoutP());
  EXPECT_TRUE(hears("ivq_workflow_zorva.html")) << view->told;
}

TEST_F(TalLoginServiceTest, LetsPeopleSignInOnceThereIsANetwork) {
  // Has to come before `initLogin`, so that the request for the service's address fails and the
  // page is shown without it.
  device.reachability().set("unreachable");
  initLogin(view, "zorvaId");
  ASSERT_TRUE(hears("ivq_workflow_zorva.html")) << view->told;
  // Cleared so that the check after the network returns needs a second showing of the page.
  view->told = "";
  device.reachability().set("wifi");
  EXPECT_TRUE(hears("ivq_workflow_zorva.html")) << view->told;
  EXPECT_THAT(view->page, testing::HasSubstr(cloud.url() + "/identity"));
}

TEST_F(TalLoginServiceTest, LetsNoPageChangeWhoIsSignedIn) {
  cloud.signUp("ada@example.com", "secret");
  const cloud::User thief = cloud.signUp("thief@example.com");
  ASSERT_TRUE(signIn("username=ada%40example.com&password=secret") || view->told == "new account");
  const auto ada = ZuAccountService::getCurrentUserId();
  const Table tokens{{"access_token", thief.accessToken}, {"refresh_token", thief.refreshToken}};
  // This address has the form of a page's answer, with the tokens of another account. As the
  // sign-in is over, there is no process to take it.
  webViewDidStartLoad(
      view, "talvo://spindara?page_login_response=" + HxURI::escape(Json::to_string(tokens)));
  // Leaves time for a change of user to happen, since storing credentials isn't immediate.
  world.runFor(10);
  EXPECT_EQ(ZuAccountService::getCurrentUserId(), ada);
}

TEST_F(TalLoginServiceTest, HearsOfPagesFromAScreenElsewhere) {
  Ref<HxModel> screen = model();
  auto send = [&](const char* event, const Value& value = {}) {
    (void)screen->events.at(event)(Args(value));
  };
  send("initLogin");  // there is no view yet
  initLogin(view);
  ASSERT_TRUE(hears("ivq_workflow.html")) << view->told;
  // One address has two effects: its query sets the provider, and the process answers with the
  // page to show.
  send("webViewDidStartLoad", "resource:///ivq_workflow_zorva.html?authentication_service=zorva");
  EXPECT_TRUE(hears("ivq_workflow_zorva.html")) << view->told;
  EXPECT_EQ(LkPrefs::get("authentication_service"), "zorva");
  send("webViewDidFinishLoad");
  EXPECT_THAT(view->told, testing::HasSubstr("Spindara_ModifyLinkTargets"));
  send("loginClosing");
  // In the test `LetsPeopleTryAgain` the same address leads to "failed". Here the view has closed,
  // so it must not.
  send("webViewDidStartLoad", "talvo://spindara?error_reason=user_denied");
  world.runFor(1);
  EXPECT_NE(view->told, "failed");
  send("initLogin", "zorvaId");
  EXPECT_TRUE(hears("ivq_workflow_zorva.html")) << view->told;
  screen->close();
}

TEST_F(TalLoginServiceTest, LeavesNoSecretBehind) {
  // At the most detailed level the logs hold the most text, which makes the search below as strict
  // as it can be.
  device.process().shared<LogDefaults>().level = Log::Level::DEBUG;
  HxDiagnosticLog::answerRequests();
  cloud::User ada = cloud.signUp("ada@example.com", "pa55word", "Ada");
  initLogin(view, "zorvaId");
  ASSERT_TRUE(hears("ivq_workflow_zorva.html"));
  submit("setZorvaLoginFormSubmitUrl", "username=ada%40example.com&password=pa55word");
  ASSERT_TRUE(hears("new account")) << view->told;
  // The list starts with two secrets, and each call of `learnTokens` adds two for each record in
  // the keychain. With one record that makes 2 + 2 + 2 = 6.
  std::vector<std::string> secrets{"pa55word", cloud.client().secret};
  auto learnTokens = [&] {
    for (auto& [_, record] : device.keychain().entries)
      for (const char* token : {"access_token", "refresh_token"})
        secrets.push_back(Json::to_value(record).table()[token].toText());
  };
  learnTokens();
  world.runFor(4000);  // the access token ends
  outcomeOf(ZuUser::make(*ZuAccountService::getCurrentUserId())->clearCaches().refreshP());
  learnTokens();
  ASSERT_EQ(secrets.size(), 6);
  // Compares the access tokens from before and after the refresh. If they were equal, the new one
  // wouldn't have been tested.
  EXPECT_NE(secrets[2], secrets[4]);

  auto report = HxDiagnosticLog::generateHtmlReportP("Talvo").page;
  outcomeOf(report);
  std::string traces = world.consoles() + report->outcome()[0].toText();
  // Signing out writes to the logs as well, so the consoles are read once more after it.
  EXPECT_EQ(outcomeOf(TalZuAccountService::logoutP()), "data, done");
  world.runFor(5);
  traces += world.consoles();
  // Proves that the traces do contain the sign-in. With empty traces, the search for secrets would
  // pass without testing anything.
  EXPECT_THAT(traces, testing::HasSubstr("login action: \"success\""));
  for (const auto& file : std::filesystem::recursive_directory_iterator(device.disk().root()))
    if (file.is_regular_file()) {
      std::ifstream stream(file.path());
      traces.append(std::istreambuf_iterator<char>(stream), {});
    }
  for (const std::string& secret : secrets) {
    // The text after the check is built on a failure, when `at` is a real position. It shows up to
    // 300 characters before the secret: for a position of 1000, those from 700 to 1099.
    size_t at = traces.find(secret);
    EXPECT_EQ(at, traces.npos) << traces.substr(at < 300 ? 0 : at - 300, 400);
  }
}

}  // namespace
}  // namespace talvo
