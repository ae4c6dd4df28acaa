#include "runtime/diagnostics/HxAnalyticsServiceImp.h"

#include "core/ModuleRegistry.h"
#include "core/Universe.h"
#include "platform/HxAnalyticsManager.h"
#include "platform/HxCurrentThread.h"
#include "platform/HxLocalizationUtils.h"
#include "platform/HxPlatformInfo.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "util/LkDate.h"

namespace talvo {

namespace {

Table factsOfTheDevice() {
  const HxPlatformInfo& info = HxPlatformInfo::current();
  const auto& localization = Universe::current().process().platform<HxLocalizationUtils>();
  auto ifKnown = [](const std::string& name) { return name == "Unknown" ? Value() : Value(name); };
  Value device = info.isiPhone    ? Value("iPhone")
                 : info.isiPad    ? Value("iPad")
                 : info.isiOS     ? Value("iOS")
                 : info.isAndroid ? Value("android")
                                  : Value();
  return {{"deviceClass", ifKnown(info.getAppDeviceClass())},
          {"currentlyUsedDevice", device},
          {"locale", localization.getLocaleId()},
          {"language", localization.getLanguageCode()},
          {"appPlatform", ifKnown(info.getOS())}};
}

struct Service {
  Table appStateData = factsOfTheDevice();
  std::unique_ptr<AnalyticsTracker> tracker;  // none before the service is initialised

  void send(const Table& record) {
    if (!tracker) return;
    Table event;
    for (auto [key, value] : record)
      if (key != "appState" && key != "channel" && key != "eventName")
        event.set(key, value.toText());
    if (const Value& orientation = record["deviceOrientation"]; !orientation.isAbsent())
      appStateData.set("deviceOrientation", orientation);

    if (const Value& appState = record["appState"]; appState.isTrue()) {
      Table page = event.copy();
      for (auto [key, value] : appStateData) page.set(key, value.toText());
      page.set("dayPart", LkDate::timeInIso8601FormatNearestSecond());
      page.set("pageView", "yes");
      const Value& channel = record["channel"];
      tracker->appStateChanged(channel.isTrue() ? channel.toText() : "", appState.toText(), page);
    }
    if (const Value& name = record["eventName"]; name.isTrue())
      tracker->sendEvent(name.toText(), event);
  }
};

}  // namespace

void HxAnalyticsServiceImp::addTo(ModuleRegistry& registry) {
  using HxRequestDispatcher::onMessageNoCancel;
  registry.add("HxAnalyticsServiceImp", [](Module&) {
    HxCurrentThread::setThreadPriority(Threads::Priority::low);
    auto service = std::make_shared<Service>();
    onMessageNoCancel(init, [service](const Table& options) {
      auto& manager = Universe::current().process().platform<HxAnalyticsManager>();
      if (auto tracker = manager.initAnalytics(options)) service->tracker = std::move(tracker);
    });
    onMessageNoCancel(storeAppStateData, [service](std::string_view key, const Value& value) {
      service->appStateData.set(key, value);
    });
    onMessageNoCancel(send, [service](const Table& record) { service->send(record); });
    onMessageNoCancel(enableTracking, [service](const Value& enable) {
      if (!service->tracker) return;
      if (!enable.isBoolean())
        throw Error("HxAnalyticsService.enableTracking: enable must be a boolean");
      service->tracker->setEnabled(enable.boolean());
    });
  });
}

}  // namespace talvo
