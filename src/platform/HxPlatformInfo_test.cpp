/*
 * Checks which name wins when several flags are set, and what is reported when the host has set
 * nothing.
 */
#include "platform/HxPlatformInfo.h"

#include "testing/Simulated.h"

namespace talvo {

class HxPlatformInfoTest : public sim::Simulated {};

TEST_F(HxPlatformInfoTest, NamesWhatTheFirstFactTells) {
  HxPlatformInfo windows;
  windows.isWindows = windows.isWin7 = windows.isDesktop = windows.isProduction = true;
  EXPECT_EQ(windows.getOS(), "Windows 7");
  EXPECT_EQ(windows.getAppDeviceClass(), "desktop");
  EXPECT_EQ(windows.getBuildTarget(), "Production");

  HxPlatformInfo tablet;
  // Flags compete here: isTablet is listed before isMac, and isiPad is asked before deviceModel is
  // read.
  tablet.isTablet = tablet.isMac = tablet.isiPad = true;
  tablet.deviceModel = "Slate 3";
  EXPECT_EQ(tablet.getAppDeviceClass(), "tablet");
  EXPECT_EQ(tablet.getDeviceModel(), "iPad");
}

TEST_F(HxPlatformInfoTest, AHostThatTellsNothingIsUnknown) {
  const HxPlatformInfo& info = HxPlatformInfo::current();
  for (auto& name :
       {info.getOS(), info.getAppDeviceClass(), info.getDeviceModel(), info.getBuildTarget()})
    EXPECT_EQ(name, "Unknown");
  Table facts = info.toTable();
  EXPECT_EQ(facts["folderSeparator"], "/");
  EXPECT_EQ(facts["isMac"], false);
  // An optional text without a value stays absent in the table and doesn't become "Unknown" or an
  // empty text.
  EXPECT_TRUE(facts["getBuild"].isAbsent());
}

}  // namespace talvo
