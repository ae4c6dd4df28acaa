#include "models/TalStatusModel.h"

#include "models/ModelsFixture.h"

namespace talvo {
namespace {

struct TalStatusModelTest : ModelsFixture {};

TEST_F(TalStatusModelTest, TellsOfConflictsUntilTheyAreResolved) {
  auto bar = TalStatusModel::makeConciseBarModel(catalog->shared());
  auto sheet = TalStatusModel::makeDetailedStatusViewModel(catalog->shared());
  EXPECT_EQ(shown(bar), "{libraryStatusString = \"Up-to-date\",}");
  EXPECT_THAT(shown(sheet), testing::HasSubstr("showBigCloudyInsteadOfBar = true"));

  const std::string photo = addPhoto("2012-05-02T08:07:06");
  write("asset", photo, {{"_conflict", Table{{"develop", Table{{"xmpLook", "dark"}}}}}});
  EXPECT_EQ(shown(bar), "{cloudyInnerIcon = \"warning\",libraryStatusString = \"1 Conflict\",}");
  EXPECT_THAT(shown(sheet), testing::HasSubstr("One photo has a conflicting version"));
  Ref<HxModel> conflicts = sheet->models.find("conflictedPhotos")->second({}).model;
  EXPECT_THAT(shown(conflicts), testing::HasSubstr(photo));
  Ref<HxModel> choice = conflicts->models.find("resolve")->second(Values{photo}).model;
  EXPECT_THAT(shown(choice), testing::HasSubstr("Keep Local Version"));
  send(choice, "resolveConflict", {photo, "local"});
  EXPECT_EQ(shown(bar), "{libraryStatusString = \"Up-to-date\",}");
  for (const auto& model : {bar, sheet, conflicts, choice}) model->close();
}

}  // namespace
}  // namespace talvo
