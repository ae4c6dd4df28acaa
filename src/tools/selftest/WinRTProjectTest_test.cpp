/*
 * Builds a small source tree on the simulated disk and runs the project check in it. The fixture
 * places the Resources folder inside this tree, so that the check climbs from there to the project
 * file. The steps of a test build on one another: each check sees the files that earlier steps
 * have written.
 */
#include "tools/selftest/WinRTProjectTest.h"

#include "platform/HxPlatformInfo.h"
#include "platform/StandardFolders.h"
#include "tools/selftest/SelfTestFixture.h"

namespace talvo {
namespace {

using testing::HasSubstr;

// Simulates a Mac on which the app was built.
class WinRTProjectTestTest : public SelfTestFixture {
 protected:
  WinRTProjectTestTest() {
    auto platform = std::make_shared<HxPlatformInfo>();
    platform->isMac = true;
    device.process().provide(platform);
    // Starts from a copy of the device's folders, so that the others, such as temp, stay valid and
    // only Resources moves.
    auto folders = std::make_shared<StandardFolders>(device.disk().folders());
    folders->paths["Resources"] = root_ + "/build/Release/Resources";
    device.process().provide(folders);
  }

  // Creates the parent folders first and throws if either step fails, so that a broken setup can't
  // be mistaken for a result of the check.
  void write(const std::string& path, std::string_view text = "") {
    LkFileUtils::mkdir(LkPathUtils::parent(root_ + "/" + path)).valuesOrThrow();
    LkFileUtils::replaceFile(root_ + "/" + path, text).valuesOrThrow();
  }
  std::string check() { return runTest("WinRTProjectTest", "testHxCatchTestRunnerProject"); }

  // Is initialized after the base class and before the constructor's body, which uses it, although
  // it is declared last.
  const std::string root_ = LkPathUtils::getStandardFilePath("temp") + "/source";
};

TEST_F(WinRTProjectTestTest, NamesWhatTheProjectDoesNotTakeIn) {
  write("build/Release/Resources/kernel/A.lua");
  write("build/Release/Resources/B.cpp");
  write("build/Release/Resources/page.html");
  EXPECT_THAT(check(), HasSubstr("HxCatchTestRunner.vcxproj"));  // the project doesn't exist yet

  // Three steps up from zorva/hx/self_tests/winrt is zorva. So the patterns mean zorva/lib without
  // its subfolders, and zorva/modules at any depth.
  write("zorva/hx/self_tests/winrt/HxCatchTestRunner.vcxproj", R"(<Project>
    <ClCompile Include="..\..\..\lib\*.cpp" />
    <None Include="..\..\..\modules\**\*.lua" />
  </Project>)");
  write("zorva/modules/deep/inside/A.lua");
  write("zorva/lib/deep/B.cpp");
  // A.lua is found although its folder differs from the one in the resources. B.cpp lies too deep
  // for its pattern, and page.html isn't a source file.
  EXPECT_EQ(check(), "error, Missing file B.cpp, ");
  write("zorva/lib/B.cpp");
  EXPECT_EQ(check(), "data, ");

  // Without the sources, the copy of the project among the app's resources is checked.
  LkFileUtils::remove(root_ + "/zorva/hx/self_tests/winrt/HxCatchTestRunner.vcxproj")
      .valuesOrThrow();
  write("build/Release/Resources/HxCatchTestRunner.vcxproj", R"(<None Include="kernel\*.lua" />)");
  // B.cpp is reported again although zorva/lib/B.cpp still exists, which shows that the copy has
  // been read.
  EXPECT_EQ(check(), "error, Missing file B.cpp, ");
}

TEST_F(WinRTProjectTestTest, HasNoTestsElsewhere) {
  device.process().provide(std::make_shared<HxPlatformInfo>());
  auto runner = make<HxLuaTestRunner>("WinRTProjectTest");
  EXPECT_TRUE(testsOf(*runner).empty());
  runner->close();
}

}  // namespace
}  // namespace talvo
