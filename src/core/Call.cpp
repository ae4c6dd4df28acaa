#include "core/Call.h"

namespace talvo {

std::string detail::describeMisfit(const ParameterCheck* checks, size_t count, Args args) {
  size_t i = 0;
  while (i < count && checks[i].fits(args[i])) i++;
  if (i == count) return "bad arguments";
  return "bad argument #" + std::to_string(i + 1) + " (" + std::string(checks[i].name) +
         " expected, got " + std::string(args[i].kindName()) + ")";
}

}  // namespace talvo
