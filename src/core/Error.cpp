#include "core/Error.h"

namespace talvo {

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
