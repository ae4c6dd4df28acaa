#include "extras/HxVarArgs.h"

namespace talvo {

Values HxVarArgs::map(const Function& function, Args values) {
  Values results;
  for (const Value& value : values) {
    const Values given = function(value);
    if (&value + 1 == values.end()) {
      results.append(given);
    } else {
      results.push(given[0]);
    }
  }
  return results;
}

Value HxVarArgs::foldl(const Function& function, Value initial, Args values) {
  for (const Value& value : values) initial = function(initial, value)[0];
  return initial;
}

std::optional<Value> HxVarArgs::findFirst(const Function& function, Args values) {
  for (const Value& value : values)
    if (function(value)[0].isTrue()) return value;
  return std::nullopt;
}

}  // namespace talvo
