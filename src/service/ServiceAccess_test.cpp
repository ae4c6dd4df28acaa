/*
 * Checks that the access comes from the host until config.lua sets one, and that it survives being
 * written and read.
 */
#include "kernel/NyConfiguration.h"
#include "service/SimulatedService.h"
#include "testing/Simulated.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo::cloud {
namespace {

// Claims that the switches are set already, and accepts each change without keeping it.
struct NoSwitches final : NativeSwitches {
  bool areNativeSwitchesInited() const override { return true; }
  Outcome setNativeSwitch(std::string_view, const Value&) override { return Outcome::data(); }
};

struct ServiceAccessTest : sim::Simulated {};

TEST_F(ServiceAccessTest, IsWhatTheConfigurationSaysOrElseTheHost) {
  SimulatedService cloud(world);
  device.process().provide(std::make_shared<ServiceAccess>(cloud.access()));
  EXPECT_EQ(ServiceAccess::current().url, cloud.url());

  // The quote in the secret must be escaped when written, or the file couldn't be read back.
  ServiceAccess other{.url = "http://127.0.0.1:8080", .clientId = "me", .clientSecret = "a\"b"};
  std::string folder = LkPathUtils::getStandardFilePath("zorvaAppData");
  ASSERT_TRUE(LkFileUtils::replaceFile(folder + "/config.lua", other.configuration()).isData());
  NoSwitches switches;
  NyConfiguration::start(switches);
  EXPECT_EQ(ServiceAccess::current().configuration(), other.configuration());

  // `url` is still set, so the empty client id raises an Error instead of leading back to the
  // host.
  other.clientId = "";
  ASSERT_TRUE(LkFileUtils::replaceFile(folder + "/config.lua", other.configuration()).isData());
  NyConfiguration::start(switches);
  EXPECT_THAT(ServiceAccess::current,
              testing::ThrowsMessage<Error>(testing::StartsWith("service.clientId is missing")));
}

}  // namespace
}  // namespace talvo::cloud
