#include "runtime/diagnostics/LkLogging_files.h"

#include "runtime/diagnostics/HxFileLogger.h"
#include "testing/Simulated.h"
#include "util/LkFileUtils.h"

namespace talvo {
namespace {

using testing::EndsWith;

struct LkLoggingFilesTest : sim::Simulated {
  static std::string read(const char* fileName) {
    return LkFileUtils::readFile(HxFileLogger::pathOf(fileName)).message();
  }
};

TEST_F(LkLoggingFilesTest, WritesIntoTheFileOfTheDay) {
  Log& log = LkLogging::makeDatedLogWithFile("HxImport", "import-%s", "%Y-%m-%d");
  log.warn("%d photos", 3);
  log.info("silent");
  world.runFor(24 * 3600);
  log.error("the disk is full");
  EXPECT_EQ(read("import-2021-01-01"), "2021-01-01T00:00:00.000Z\tWARN\t3 photos\n");
  EXPECT_THAT(read("import-2021-01-02"), EndsWith("\tERROR\tthe disk is full\n"));

  device.disk().faults = {.worksFor = 0, .failsFor = 1};
  LkLogging::makeDefaultLogWithFile("HxImport", "import").error("lost");
  log.error("kept");
  EXPECT_THAT(read("import"), EndsWith("\tERROR\tkept\n"));
}

}  // namespace
}  // namespace talvo
