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

Outcome logError(std::string_view name) noexcept {
  if (LkCancelErrors::isCancelError()) return Outcome::canceled();
  const std::string message = currentErrorMessage();
  LkLogging::log("debug").error("Error in '" + std::string(name) + "': " + message);
  return Outcome::error(message);
}

Outcome logMissing(std::string_view name) noexcept {
  const std::string message = "No function for '" + std::string(name) + "'";
  LkLogging::log("debug").error(message);
  return Outcome::error(message);
}

}  // namespace talvo::LkLuaUtils::detail
