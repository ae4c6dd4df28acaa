/*
 * Walks a script's functions from the outside in, and matches each global they use with the
 * `declare` and `require` calls of the function itself and those around it. Uses without a
 * declaration go to `globals`, and declarations without a use go to `unusedglobal`. The stack
 * `declared_` carries the declarations down the recursion.
 */
#include "tools/lint/UndeclaredGlobals.h"

#include <optional>

#include "kernel/NyConfiguration.h"

namespace talvo {

namespace {

class Pass {
 public:
  Pass(UndeclaredGlobals& found, const UndeclaredGlobals::IsAllowed& isAllowed)
      : found_(found), isAllowed_(isAllowed) {}

  void visit(const FunctionDescription& f) {
    // All declarations are collected before any use is matched, so their order within the function
    // doesn't matter.
    declared_.push_back(declarationsOf(f));
    std::map<std::string, int> seen;
    for (size_t i = 0; i < f.code.size(); i++) {
      const Instruction& now = f.code[i];
      if (now.opcode != Opcode::GETGLOBAL && now.opcode != Opcode::SETGLOBAL) continue;
      std::string name = f.constants.at(now.Bx).toText();
      // Just the first use in each function counts, which is enough to keep its line.
      if (seen.emplace(name, 0).second) use(name, f.lines[i]);
    }
    // Inner functions come before the check below, because their uses also count for this
    // function's declarations. Coming after this function's own code, they don't replace a line it
    // has recorded.
    for (const FunctionDescription& inner : f.functions) visit(inner);
    for (auto& [name, declaration] : declared_.back())
      if (declaration.usages == 0 && !name.starts_with("C:"))
        found_.unusedglobal.push_back({"unusedglobal", name, declaration.line});
    declared_.pop_back();
  }

 private:
  struct Declaration {
    int usages;
    int line;
  };
  using Declarations = std::map<std::string, Declaration>;

  /// Returns the names that the function declares, by calling `declare` or `require`. If the result
  /// of the call is used, the name counts as used.
  Declarations declarationsOf(const FunctionDescription& f) {
    Declarations declarations;
    std::optional<int> called;  // the register that holds `declare` or `require`
    bool isRequired = false;
    std::vector<std::string> names;
    for (size_t i = 0; i < f.code.size(); i++) {
      const Instruction& now = f.code[i];
      const int line = f.lines[i];
      if (now.opcode == Opcode::GETGLOBAL) {
        const Value& name = f.constants.at(now.Bx);
        if (name == "declare" || name == "require") called = now.A;
        if (name == "require") isRequired = true;
      } else if (now.opcode == Opcode::LOADK && called) {
        names.push_back(f.constants.at(now.Bx).toText());
        if (isRequired && CompiledScript::isSourceFile(names.back()))
          found_.reqdotlua.push_back({"reqdotlua", names.back(), line});
      } else if (now.opcode == Opcode::CALL && called) {
        if (now.A == called)
          for (const std::string& name : names) {
            // C is 1 if the call's results are dropped, 0 if their number is open, and otherwise
            // their number plus 1. So `require 'Album'` starts with 0 usages, and `local a =
            // require 'Album'` with 1.
            bool isUsed = (isRequired && now.C == 0) || (name == names[0] && now.C != 1);
            declarations[name] = {isUsed, line};
          }
        called.reset();
        names.clear();
      }
    }
    return declarations;
  }

  void use(const std::string& name, int line) {
    for (Declarations& declarations : declared_)
      if (auto known = declarations.find(name); known != declarations.end()) {
        ++known->second.usages;
        return;
      }
    // emplace keeps the line that was recorded first.
    if (!isAllowed_(name)) found_.globals.emplace(name, line);
  }

  UndeclaredGlobals& found_;
  const UndeclaredGlobals::IsAllowed& isAllowed_;
  std::vector<Declarations> declared_;  // of the enclosing functions, outermost first
};

}  // namespace

UndeclaredGlobals UndeclaredGlobals::in(const FunctionDescription& script,
                                        const IsAllowed& isAllowed) {
  UndeclaredGlobals found;
  Pass(found, isAllowed).visit(script);
  // Done after the whole walk, so a global that the main code sets is also accepted in functions
  // that use it.
  if (NyConfiguration::section("linter")["allowTopLevelGlobals"] != false)
    for (const Instruction& now : script.code)
      if (now.opcode == Opcode::SETGLOBAL)
        found.globals.erase(script.constants.at(now.Bx).toText());
  return found;
}

}  // namespace talvo
