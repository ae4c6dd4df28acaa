#include "tools/selftest/HxTestMetrics.h"

#include "platform/HxPlatformInfo.h"
#include "platform/LkDeviceUtils.h"
#include "util/Json.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo::HxTestMetrics {

Table populateTestMetrics(const LkLuaTestCase& test) {
  const HxPlatformInfo& platform = HxPlatformInfo::current();
  const LkDeviceUtils& device = LkDeviceUtils::current();
  return {{"hxp_class_name", test.luaClassName()},
          {"hxp_file_name", test.testName()},
          {"hxp_test_name", test.testName()},
          {"product_name", "VoderorEvavadarav"},
          {"product_family", "Talvo"},
          {"branch", platform.branchName},
          {"platform", platform.getAppDeviceClass()},
          {"build_target", platform.getBuildTarget()},
          {"changelist", platform.build},
          {"test_machine", device.deviceName},
          {"model", device.deviceModel},
          {"os", platform.getOS()},
          {"cpu", device.cpuType},
          {"os_version", platform.osVersion},
          {"test", "Performance"},
          {"name", device.userName}};
}

Outcome writeTestMetrics(const Table& record) {
  Outcome path = LkPathUtils::checkedChild(LkPathUtils::getStandardFilePath("app"),
                                           record["hxp_test_name"].toText() + ".json");
  if (!path.isData()) return path;
  const Table file{{"hx_performance_test", Table::list({record})}};
  return LkFileUtils::saveToUniquelyNamedFile(Json::to_string(file, "\t"), path.message());
}

}  // namespace talvo::HxTestMetrics
