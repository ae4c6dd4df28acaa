/*
 * Checks the Linux versions of the platform information, memory usage, device name, language and
 * random bytes against the real system. Environment variables belong to the whole process and
 * outlast a test, so the tests that set them also unset them. Device names are written to folders
 * of simulated disks, which disappear with the disk.
 */
#include "platform/linux/LinuxSystem.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <set>
#include <vector>

#include "platform/sim/Disk.h"

namespace talvo {

TEST(LinuxSystem, TellsTheBranchOfABuildServer) {
  // Needs JENKINS_HOME to be unset at the start. Once it is set, the branch comes from GIT_BRANCH,
  // or is missing without it.
  EXPECT_EQ(linuxPlatformInfo().branchName, "master");
  setenv("JENKINS_HOME", "/var/jenkins", true);
  EXPECT_EQ(linuxPlatformInfo().branchName, std::nullopt);
  setenv("GIT_BRANCH", "origin/albums", true);
  EXPECT_EQ(linuxPlatformInfo().branchName, "origin/albums");
  unsetenv("JENKINS_HOME");
  unsetenv("GIT_BRANCH");
}

TEST(LinuxSystem, TellsHowMuchMemoryTheProgramTakes) {
  const auto now = LinuxMemoryUsage().getCurrentUsage(), peak = LinuxMemoryUsage().getPeakUsage();
  EXPECT_GT(now.realMemory, 1 << 20);
  EXPECT_GE(peak.realMemory, now.realMemory);
  EXPECT_GT(now.virtualMemory, now.realMemory);
  EXPECT_GE(peak.virtualMemory, now.virtualMemory);
}

TEST(LinuxSystem, KeepsTheDevicesName) {
  sim::Disk disk;
  std::string folder = disk.root();
  std::string name = linuxDevice(folder).deviceName;
  EXPECT_THAT(name, testing::MatchesRegex(".+-[0-9]{6}"));
  // This call has to read the stored name, since a newly made one would get another random number.
  EXPECT_EQ(linuxDevice(folder).deviceName, name);
  EXPECT_NE(linuxDevice(sim::Disk().root()).deviceName, name);
  std::ofstream(folder + "/DeviceName") << "Ann's laptop\n";
  EXPECT_EQ(linuxDevice(folder).deviceName, "Ann's laptop");
  // An empty file counts as no name, so a new name is made.
  std::ofstream(folder + "/DeviceName") << "";
  EXPECT_THAT(linuxDevice(folder).deviceName, testing::MatchesRegex(".+-[0-9]{6}"));

  // A name that can't be read now may be readable at the next start.
  sim::Disk other;
  const std::string unreadable = other.root() + "/DeviceName";
  std::filesystem::create_directory(unreadable);
  linuxDevice(other.root());
  EXPECT_TRUE(std::filesystem::is_directory(unreadable));
}

TEST(LinuxSystem, ReadsTheLanguageFromTheEnvironment) {
  const struct {
    const char* setting;
    const char* localeId;
    const char* language;
    const char* region;
  } cases[] = {{"en_US.UTF-8", "en-US", "en", "US"},
               {"C.UTF-8", "en-US", "en", "US"},
               {"", "en-US", "en", "US"},
               {"de_CH@euro", "de-CH", "de", "CH"},
               {"eo", "eo", "eo", ""},
               {"zh_Hant_TW", "zh-Hant-TW", "zh", "TW"},
               {"zh_Hant", "zh-Hant", "zh", ""}};
  for (auto& c : cases) {
    setenv("LC_ALL", c.setting, true);
    // Constructed anew for each case, because the locale is stored in the object.
    LinuxLocalization localization;
    EXPECT_EQ(localization.getLocaleId(), c.localeId);
    EXPECT_EQ(localization.getLanguageCode(), c.language);
    EXPECT_EQ(localization.getRegionCode(), c.region);
  }
  unsetenv("LC_ALL");
}

TEST(LinuxSystem, GivesRandomBytes) {
  // More bytes than one system call returns.
  std::vector<std::byte> bytes(1000);
  LinuxRandomness().fill(bytes);
  // The vector starts with zeros, so a fill that stopped early would leave a single distinct value
  // here. 100 random bytes have about 83.
  std::set<std::byte> last(bytes.end() - 100, bytes.end());
  EXPECT_GT(last.size(), 20);
}

}  // namespace talvo
