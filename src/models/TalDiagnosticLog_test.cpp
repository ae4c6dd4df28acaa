#include "models/TalDiagnosticLog.h"

#include "models/AccountFixture.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {
namespace {

struct TalDiagnosticLogTest : AccountFixture {};

TEST_F(TalDiagnosticLogTest, SavesDataForProgramsWhereNoOtherUserCanReadIt) {
  LkPrefs::set("HxTroubleshooting_automationOutputEnabled", true);
  Ref<HxModel> model = TalDiagnosticLog::diagnosticModel();
  (void)model->events.find("generateDiagnosticLog")->second(Values());
  world.runFor(20);
  const std::string path = model->valueB->valueNow().table()["automationFile"].toText();
  EXPECT_THAT(path, testing::StartsWith(LkPathUtils::getStandardFilePath("caches") + "/"));
  EXPECT_EQ(LkFileUtils::exists(path), "file");
  model->close();
}

}  // namespace
}  // namespace talvo
