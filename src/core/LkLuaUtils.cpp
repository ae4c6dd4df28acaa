#include "core/LkLuaUtils.h"

#include "core/HxDebugTraceback.h"
#include "core/LkCancelErrors.h"
#include "core/LkLogging.h"
#include "core/Universe.h"

namespace talvo::LkLuaUtils::detail {

void failLoudly(const std::string& message) {
  Process& process = Universe::current().process();
  process.print("Error: " + message);
  process.print(HxDebugTraceback::traceback().toText(
      {"LkReactive", "LkLuaUtils", "HxTimer", "LkPCallLoops", "LkReactiveTimer"}));
  throw Error(message);
}

void logError(std::string_view name) noexcept {
  if (!LkCancelErrors::isCancelError())
    LkLogging::log("debug").error("Error in '" + std::string(name) + "': " + currentErrorMessage());
}

void logMissing(std::string_view name) noexcept {
  LkLogging::log("debug").error("No function for '" + std::string(name) + "'");
}

}  // namespace talvo::LkLuaUtils::detail
