#include "util/LkPathUtils.h"

#include "testing/Simulated.h"
#include "util/LkFileUtils.h"

namespace talvo {
namespace {

using namespace LkPathUtils;

struct LkPathUtilsTest : sim::Simulated {};

TEST_F(LkPathUtilsTest, KnowsTheStandardFolders) {
  for (auto key : {"app", "appBuiltInPlugins", "zorvaAppData", "home", "desktop", "caches",
                   "spindaraDocuments", "spindaraCaches", "pictures", "applications", "temp",
                   "testdata", "Resources"})
    EXPECT_TRUE(getStandardFilePath(key).starts_with('/')) << key;
  for (auto key : {"zorvaAppData", "caches", "spindaraDocuments", "spindaraCaches", "temp"})
    EXPECT_EQ(LkFileUtils::exists(getStandardFilePath(key)), "directory") << key;
  EXPECT_EQ(getStandardFilePath("MockZStrings"), "");
  EXPECT_EQ(getStandardFilePath("elsewhere"), "");
}

TEST_F(LkPathUtilsTest, JoinsAndSplits) {
  EXPECT_EQ(child("Foo/Bar", "Zoo/Baz.jpg"), "Foo/Bar/Zoo/Baz.jpg");
  const struct {
    const char *path, *parent, *leafName;
  } cases[] = {{"Foo", "", "Foo"},         {"Foo/Bar/file.jpg", "Foo/Bar", "file.jpg"},
               {"/Foo", "/", "Foo"},       {"/", "/", ""},
               {"Foo/Bar/", "Foo", "Bar"}, {"", "", ""}};
  for (auto& [path, folder, name] : cases) {
    EXPECT_EQ(parent(path), folder) << path;
    EXPECT_EQ(leafName(path), name) << path;
  }
}

TEST_F(LkPathUtilsTest, LetsNoNameLeadElsewhere) {
  EXPECT_EQ(checkedChild("/photos", "a..b.jpg")[0], "/photos/a..b.jpg");
  using namespace std::string_view_literals;
  for (std::string_view name : {""sv, "."sv, ".."sv, "a/b"sv, "/"sv, "../a"sv, "a\0b"sv})
    EXPECT_TRUE(checkedChild("/photos", name).isError()) << name;
}

TEST_F(LkPathUtilsTest, ReadsResources) {
  std::string folder = child(getStandardFilePath("Resources"), "login");
  EXPECT_TRUE(LkFileUtils::mkdir(folder).isData());
  EXPECT_TRUE(LkFileUtils::replaceFile(child(folder, "page.html"), "<html>").isData());
  EXPECT_EQ(getTextResourceContent("login/page.html"), "<html>");
  EXPECT_EQ(getTextResourceContent("/login/page.html"), "<html>");
  EXPECT_EQ(getTextResourceContent("login/missing.html"), std::nullopt);
  EXPECT_EQ(getTextResourceContent("login/../login/page.html"), std::nullopt);
}

}  // namespace
}  // namespace talvo
