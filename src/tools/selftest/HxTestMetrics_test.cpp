#include "tools/selftest/HxTestMetrics.h"

#include "platform/HxPlatformInfo.h"
#include "platform/LkDeviceUtils.h"
#include "tools/selftest/SelfTestFixture.h"

namespace talvo {
namespace {

using testing::HasSubstr;

class HxTestMetricsTest : public SelfTestFixture {
 protected:
  HxTestMetricsTest() {
    auto platform = std::make_shared<HxPlatformInfo>();
    platform->isDesktop = platform->isRelease = true;
    platform->build = "1234";
    device.process().provide(platform);
    device.process().provide(std::make_shared<LkDeviceUtils>(
        LkDeviceUtils{.deviceName = "Ada's laptop", .userName = "ada"}));
    LkFileUtils::mkdir(folder_).valuesOrThrow();
  }

  std::string measure() {
    add("WriteTest", R"(
      require "HxTestMetrics"
      return {testWrites_testPerformance = function(test)
        local record = HxTestMetrics.populateTestMetrics(test)
        record.hxp_execution_time = 0.25
        record.hxp_other_data = {documents = 1000}
        test:log(HxTestMetrics.writeTestMetrics(record))
      end})");
    return runTest("WriteTest", "testWrites_testPerformance");
  }

  const std::string folder_ = LkPathUtils::getStandardFilePath("app");
};

TEST_F(HxTestMetricsTest, KeepsEachRecordInAFile) {
  EXPECT_THAT(measure(), HasSubstr("/testWrites_testPerformance.json"));
  EXPECT_THAT(measure(), HasSubstr("/testWrites_testPerformance-2.json"));
  const std::string text =
      LkFileUtils::readFile(folder_ + "/testWrites_testPerformance-2.json").message();
  EXPECT_EQ(text, R"({
	"hx_performance_test": [
		{
			"branch": "master",
			"build_target": "Release",
			"changelist": "1234",
			"hxp_class_name": "WriteTest",
			"hxp_execution_time": 0.25,
			"hxp_file_name": "testWrites_testPerformance",
			"hxp_other_data": {
				"documents": 1000
			},
			"hxp_test_name": "testWrites_testPerformance",
			"name": "ada",
			"os": "Unknown",
			"platform": "desktop",
			"product_family": "Talvo",
			"product_name": "VoderorEvavadarav",
			"test": "Performance",
			"test_machine": "Ada's laptop"
		}
	]
}
)");
}

TEST_F(HxTestMetricsTest, FailsWithTheDisk) {
  device.disk().faults = {.room = 10'000};
  measure();
  device.disk().faults = {.room = 0};
  EXPECT_THAT(runTest("WriteTest", "testWrites_testPerformance"), HasSubstr("the disk is full"));
}

}  // namespace
}  // namespace talvo
