/*
 * Walks the tree of a script's functions and gathers what can be used on one line. The walk starts
 * at the outermost function and goes into the inner functions before it adds a function's own
 * locals. So the names of the innermost function come first, and an outer name that they shadow is
 * left out. Constants are gathered from functions that don't contain the line, too.
 */
#include "tools/lint/VisibleNames.h"

#include <algorithm>

#include "tools/lint/ScriptWarning.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

bool isIdentifier(std::string_view text) {
  return !text.empty() && !(text[0] >= '0' && text[0] <= '9') &&
         std::ranges::all_of(text, LkStringUtils::isWordCharacter);
}

/// Adds the names that are visible on the line. Returns whether the line is in the function.
bool visit(const FunctionDescription& f, int line, VisibleNames& found) {
  for (const Value& constant : f.constants)
    if (constant.isText() && isIdentifier(constant.text()))
      found.constants.emplace(constant.text());
  bool isInner = false;
  for (const FunctionDescription& inner : f.functions) isInner |= visit(inner, line, found);
  const bool isMain = f.lineDefined == 0;
  if (!isMain && (line < f.lineDefined || line > f.lastlineDefined)) return false;

  // Goes backwards, so that of two locals with the same name the later one is kept.
  for (size_t i = f.locals.size(); i-- > 0;) {
    const auto& [name, startpc, endpc] = f.locals[i];
    const int begin = f.lineAt(startpc);
    const int end =
        endpc > 0 && endpc <= int(f.lines.size()) ? f.lines[endpc - 1] : f.lastlineDefined;
    auto isKnown = [&](const VisibleNames::Name& other) { return other.name == name; };
    if (begin >= line || line > end || isIgnoredLocal(name) ||
        std::ranges::any_of(found.names, isKnown))
      continue;
    // If an inner function contains the line, this function's parameters and locals are upvalues
    // there.
    found.names.push_back({name, begin,
                           isInner                       ? "upvalue"
                           : int(i) < f.parameterCount() ? "param"
                                                         : "local"});
  }
  return true;
}

}  // namespace

VisibleNames VisibleNames::at(int line, const FunctionDescription& script) {
  if (line <= 0) throw Error("line must be a valid number");
  VisibleNames found;
  visit(script, line, found);
  return found;
}

}  // namespace talvo
