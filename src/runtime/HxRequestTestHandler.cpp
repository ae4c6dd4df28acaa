#include "runtime/HxRequestTestHandler.h"

#include "core/ModuleRegistry.h"
#include "runtime/HxRequestDispatcher.h"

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
  });
}

}  // namespace talvo
