#include "runtime/workers/HxRequestTestHandler.h"

#include "core/ModuleRegistry.h"
#include "reactive/HxTimer_promises.h"
#include "reactive/LkReactiveTimer.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "util/LkPrefs.h"

namespace talvo {

void HxRequestTestHandler::addTo(ModuleRegistry& registry) {
  registry.add("HxRequestTestHandler", [](Module&) {
    HxRequestDispatcher::onMessage("echo", [](Args values) {
      Values answer{values.size()};
      answer.append(values);
      return answer;
    });
    HxRequestDispatcher::onMessage("sendError", [](std::string_view text) {
      return LkPromises::resolvedPromiseP(Outcome::error(text));
    });
    HxRequestDispatcher::onMessage("echoDelay", [](double seconds, Value value) {
      return HxTimer::afterDelayP(seconds)->mapDataP([value] { return value; });
    });
    HxRequestDispatcher::onMessage("counterE", [](int first, int last) {
      return LkReactiveTimer::repeatingE(0.1)
          ->accumulateE([](int number) { return number + 1; }, first - 1)
          ->takeE(last - first + 1);
    });
    HxRequestDispatcher::onMessage(
        "setPref", [](std::string_view key, Value value) { LkPrefs::set(key, value); });
  });
}

}  // namespace talvo
