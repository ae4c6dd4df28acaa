/*
 * Walks the locals in the order they begin, with a stack of those still live, and compares each
 * name with that stack.
 */
#include "tools/lint/ShadowLocals.h"

#include <algorithm>

namespace talvo {

void findShadowLocals(const FunctionDescription& f, ScriptWarnings& warnings) {
  std::vector<const FunctionDescription::Local*> live;
  for (size_t i = 0; i < f.locals.size(); i++) {
    const auto& local = f.locals[i];
    if (isIgnoredLocal(local.varname) || f.isHidden(i)) continue;
    while (!live.empty() && live.back()->endpc < local.startpc) live.pop_back();
    // Ended locals were dropped just before, so blocks side by side may reuse a name.
    if (std::ranges::any_of(live, [&](auto* other) { return other->varname == local.varname; }))
      warnings.push_back({"shadow", local.varname, f.lineOf(local)});
    live.push_back(&local);
  }
  for (const FunctionDescription& inner : f.functions) findShadowLocals(inner, warnings);
}

}  // namespace talvo
