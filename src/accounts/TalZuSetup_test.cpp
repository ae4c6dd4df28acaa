#include "accounts/TalZuSetup.h"

#include "accounts/HxIvqAppIdentity.h"
#include "kernel/NyConfiguration.h"
#include "testing/Simulated.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"
#include "util/LkPrefs.h"

namespace talvo {
namespace {

struct NoSwitches final : NativeSwitches {
  bool areNativeSwitchesInited() const override { return true; }
  Outcome setNativeSwitch(std::string_view, const Value&) override { return Outcome::data(); }
};

struct TalZuSetupTest : sim::Simulated {};

TEST_F(TalZuSetupTest, TakesTheIdentityThatBelongsToTheService) {
  LkFileUtils::replaceFile(LkPathUtils::getStandardFilePath("zorvaAppData") + "/config.lua", R"(
      service = {
        url = "https://api.example", clientId = "TalvoAndroid1", clientSecret = "production",
        test = { url = "https://api.test.example", clientId = "TalvoAndroidTest1", clientSecret = "test" },
        staging = { url = "https://api.staging.example", clientId = "TalvoAndroid1", clientSecret = "staging" },
      })")
      .valuesOrThrow();
  NoSwitches switches;
  NyConfiguration::start(switches);
  const struct {
    Value chosen;
    const char *clientId, *clientSecret;
  } cases[] = {
      {{}, "TalvoAndroid1", "production"},
      {"https://api.staging.example", "TalvoAndroid1", "staging"},
      {"https://api.test.example", "TalvoAndroidTest1", "test"},
      {"https://api.test.example/", "TalvoAndroid1", "production"},
  };
  for (const auto& [chosen, clientId, clientSecret] : cases) {
    LkPrefs::set("zuServerOverrideUrl", chosen);
    TalZuSetup::setupCredentials();
    const auto identity = HxIvqAppIdentity::getClientIdAndSecret();
    EXPECT_EQ(identity.clientId, clientId);
    EXPECT_EQ(identity.clientSecret, clientSecret) << chosen.toText();
  }
}

}  // namespace
}  // namespace talvo
