#include "core/Call.h"

namespace talvo {

void failToFit(const std::string_view* names, size_t count, const bool* fits, Args args) {
  for (size_t i = 0; i < count; i++) {
    if (fits[i]) continue;
    throw Error("bad argument #" + std::to_string(i + 1) + " (" + std::string(names[i]) +
                " expected, got " + std::string(args[i].kindName()) + ")");
  }
  throw Error("bad arguments");
}

}  // namespace talvo
