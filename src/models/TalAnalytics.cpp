#include "models/TalAnalytics.h"

#include "accounts/ZuAccountService.h"
#include "accounts/ZuUserSettings.h"
#include "kernel/NyConfiguration.h"
#include "models/Combine.h"
#include "platform/HxPlatformInfo.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "runtime/diagnostics/HxAnalyticsService.h"
#include "util/LkPrefs.h"

namespace talvo {

namespace {

/// Starts the analytics service once on each thread. The configuration names its account and
/// server.
struct Service final : ModuleState {
  Service() {
    const Table settings = NyConfiguration::section("Analytics");
    HxAnalyticsService::initP({{"account", settings["account"]},
                               {"trackingServer", settings["trackingServer"]},
                               {"offlineTrackingEnabled", true},
                               {"ssl", HxPlatformInfo::current().isProduction},
                               {"debugLogging", settings["debugLogging"].isTrue()}});
  }
};

std::string keyFor(const ZuUser& user) { return "VantrelOptIn" + user.id(); }
/// The name of a preference that is set while the user's account may not have the choice from this
/// device.
std::string unsentKeyFor(const ZuUser& user) { return keyFor(user) + "Unsent"; }

/// Copies the user's choice from the account to this device, or the other way. Resolves with true
/// if there is no choice yet, so that the user has to be asked.
Promise<bool> mustAskP(const Ref<ZuUser>& user) {
  return ZuUserSettings::vantrelOptInP(*user)->mapDataP([user](const Value& choice) {
    if (!choice.isAbsent() && !LkPrefs::get(unsentKeyFor(*user)).isTrue()) {
      LkPrefs::set(keyFor(*user), choice);
      HxAnalyticsService::enableTracking(choice);
      return false;
    }
    const Value known = LkPrefs::get(keyFor(*user));
    if (known.isAbsent()) return true;
    TalAnalytics::setEnabledForUser(*user, known.isTrue());
    return false;
  });
}

Running<void> sendChoiceP(Ref<ZuUser> user, bool isAllowed) {
  co_await ZuUserSettings::setVantrelOptInP(*user, isAllowed);
  co_await user->refreshP_ignoreCurrentUser();
  // The user may have changed the choice meanwhile. Then the new one still has to be sent.
  if (LkPrefs::get(keyFor(*user)) == isAllowed) LkPrefs::set(unsentKeyFor(*user), {});
}

}  // namespace

Promise<void> TalAnalytics::setAppState(std::string_view channel, std::string_view appState,
                                        const Table& extra) {
  Table record = extra.copy();
  record.set("channel", channel);
  record.set("appState", appState);
  return HxAnalyticsService::send(record);
}

Behavior<Value> TalAnalytics::choiceB(ZuUser& user) {
  struct Source {
    bool isUnsent;
    Value ofDevice, ofAccount;
  };
  return combineB([](const Source& now) { return now.isUnsent ? now.ofDevice : now.ofAccount; },
                  {{&Source::isUnsent, LkPrefs::prefB(unsentKeyFor(user))},
                   {&Source::ofDevice, LkPrefs::prefB(keyFor(user))},
                   {&Source::ofAccount, ZuUserSettings::vantrelOptInB(user)}});
}

void TalAnalytics::setEnabledForUser(ZuUser& user, bool isAllowed) {
  LkPrefs::set(keyFor(user), isAllowed);
  LkPrefs::set(unsentKeyFor(user), true);
  HxAnalyticsService::enableTracking(isAllowed);
  sendChoiceP(Ref(&user), isAllowed);
}

Ref<HxModel> TalAnalytics::makeAnalyticsModel() {
  Universe::current().state<Service>();
  auto model = make<HxModel>(
      ZuAccountService::currentUserB()->closingMapSwitchB([](std::optional<Ref<ZuUser>> user) {
        HxAnalyticsService::enableTracking(false);  // until this user is known to allow it
        return user ? LkReactivePromiseBridge::promiseToBehavior(mustAskP(*user), {false})
                    : LkReactive::constantB(false);
      }));
  model->onEvent("userOptIn(isAllowed)", "sets whether usage data may be sent", [](bool isAllowed) {
    if (auto userId = ZuAccountService::getCurrentUserId())
      setEnabledForUser(*ZuUser::make(*userId), isAllowed);
  });
  model->onEvent(
      "appStateAndChannel(channel, appState, extra)",
      "reports, as usage data, which screen is shown",
      [](std::string_view channel, std::string_view appState, std::optional<Table> extra) {
        return setAppState(channel, appState, extra.value_or(Table()));
      });
  return model;
}

}  // namespace talvo
