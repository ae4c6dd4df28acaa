#include "models/TalLoginService.h"

#include "models/AccountFixture.h"

namespace talvo {
namespace {

using namespace TalLoginService;

struct TalLoginServiceTest : AccountFixture {};

TEST_F(TalLoginServiceTest, GivesANewAccountItsLibrary) {
  initLogin(view);
  ASSERT_TRUE(hears("ivq_workflow.html")) << view->told;
  submit("setZorvaCreateAccountUrl", "username=ada%40example.com&password=s&first_name=Ada");
  ASSERT_TRUE(hears("new account")) << view->told;

  const std::string ada(LkPrefs::get("currentUserId").text());
  EXPECT_EQ(LkPrefs::get("CurrentCatalogFor" + ada), Value(*view->libraryId));
  Ref<ZuUser> user = ZuUser::make(ada);
  outcomeOf(ZuCatalogList::catalogsP(*user));
  Ref<HxModel> libraries = TalZuAccountService::libraryListModel();
  EXPECT_TRUE(shows(libraries, "name = \"Ada's Library\""));
  libraries->close();

  hasValidLogin(view);
  EXPECT_TRUE(world.runUntil([&] { return view->validUser == ada; }));
  // She signs in again somewhere: the account isn't new any more.
  outcomeOf(user->clearCaches().refreshP());
  world.runFor(1);
  initLogin(view);
  EXPECT_TRUE(hears("signed in")) << view->told;
}

TEST_F(TalLoginServiceTest, LetsPeopleTryAgain) {
  cloud.signUp("ada@example.com", "right");
  initLogin(view, "zorvaId");
  ASSERT_TRUE(hears("ivq_workflow_zorva.html"));
  submit("setZorvaLoginFormSubmitUrl", "username=ada%40example.com&password=wrong");
  EXPECT_TRUE(hears("set_status(\"The address or the password is wrong.\");")) << view->told;
  webViewDidStartLoad(view, "talvo://spindara?error_reason=user_denied");
  EXPECT_TRUE(hears("failed"));
  // The service can't tell whose tokens these are.
  cloud.faults().add(
      {.path = "/v1.0/accounts/*", .times = 1, .answer = HttpResponse{.status = 500}});
  view->told = "";
  submit("setZorvaLoginFormSubmitUrl", "username=ada%40example.com&password=right");
  EXPECT_TRUE(hears("failed")) << view->told;
  submit("setZorvaLoginFormSubmitUrl", "username=ada%40example.com&password=right");
  EXPECT_TRUE(hears("new account")) << view->told;

  outcomeOf(TalZuAccountService::logoutP());
  EXPECT_TRUE(hears("ivq_workflow_zorva.html")) << view->told;
}

}  // namespace
}  // namespace talvo
