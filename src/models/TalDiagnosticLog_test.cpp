#include "models/TalDiagnosticLog.h"

#include "accounts/ZuUserSettings.h"
#include "models/AccountFixture.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {
namespace {

struct TalDiagnosticLogTest : AccountFixture {
  /// Creates a report and returns the model, whose value has it.
  Ref<HxModel> makeReport() {
    Ref<HxModel> model = TalDiagnosticLog::diagnosticModel();
    (void)model->events.find("generateDiagnosticLog")->second(Values());
    world.runFor(20);
    return model;
  }
};

TEST_F(TalDiagnosticLogTest, SavesDataForProgramsWhereNoOtherUserCanReadIt) {
  LkPrefs::set("HxTroubleshooting_automationOutputEnabled", true);
  Ref<HxModel> model = makeReport();
  const std::string path = model->valueB->valueNow().table()["automationFile"].toText();
  EXPECT_THAT(path, testing::StartsWith(LkPathUtils::getStandardFilePath("caches") + "/"));
  EXPECT_EQ(LkFileUtils::exists(path), "file");
  model->close();
}

TEST_F(TalDiagnosticLogTest, SaysNothingAboutWhoHasSignedOut) {
  const cloud::User ada = cloud.signUp("ada@example.com", "secret", "Ada", "Lovely");
  const Ref<ZuUser> user = talvo::signIn(cloud, ada);
  world.runFor(10);
  const std::string library(32, 'a');
  ZuUserSettings::setDownloadBookmarkP(*user, library, 12, /*doneCounting=*/true);
  world.runFor(1);
  outcomeOf(user->logoutP());
  Ref<HxModel> model = makeReport();
  const Value page = model->valueB->valueNow().table()["htmlBody"];
  EXPECT_THAT(page.toText(), testing::HasSubstr("Platform Description"));
  EXPECT_THAT(page.toText(), testing::Not(testing::HasSubstr("Lovely")));
  model->close();
}

}  // namespace
}  // namespace talvo
