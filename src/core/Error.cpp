#include "core/Error.h"

#include "core/HostDebugger.h"
#include "core/Universe.h"

namespace talvo {

Error::Error(std::string message) : message_(std::move(message)) {
  if (!Universe::exists()) return;
  if (HostDebugger* debugger = Universe::current().process().debugger())
    debugger->onError(message_);
}

std::string currentErrorMessage() {
  try {
    throw;
  } catch (const std::exception& error) {
    return error.what();
  } catch (...) {
    return "< Unknown error >";
  }
}

}  // namespace talvo
