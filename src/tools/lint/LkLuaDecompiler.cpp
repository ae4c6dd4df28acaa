/*
 * Compiles Lua scripts, runs the lint passes over the description of their main function, and
 * offers the findings to both C++ and Lua. The C++ functions return ScriptWarnings and let a
 * compile error pass through; the helpers above them convert results to tables, and two of them
 * turn a compile error into a table as well. A pass visits inner functions by itself, so callers
 * hand it just the main function. addTo binds it all to the script module, with some checks in two
 * variants: one takes a text, the other a path.
 */
#include "tools/lint/LkLuaDecompiler.h"

#include <algorithm>

#include "core/Contains.h"
#include "tools/lint/NotEqualsBugs.h"
#include "tools/lint/ShadowLocals.h"
#include "tools/lint/UnusedLocals.h"
#include "tools/lint/VisibleNames.h"
#include "tools/script/ScriptMethods.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {

// canOmitDeclaration accepts these names, so the search for undeclared globals passes over them. A
// new built-in has to be listed here, or scripts that use it without declaring it can get a
// "global" warning.
constexpr std::string_view kAllowedGlobals[] = {"_G",
                                                "_env",
                                                "assert",
                                                "bindmethod",
                                                "breakpoint",
                                                "callmethod",
                                                "collectgarbage",
                                                "copcall",
                                                "coroutine",
                                                "coxpcall",
                                                "declare",
                                                "debug",
                                                "dofile",
                                                "error",
                                                "getfenv",
                                                "getmetatable",
                                                "halt",
                                                "hasmethod",
                                                "io",
                                                "ipairs",
                                                "load",
                                                "loadfile",
                                                "loadstring",
                                                "math",
                                                "module",
                                                "next",
                                                "os",
                                                "pack",
                                                "package",
                                                "pairs",
                                                "pcall",
                                                "pcallmethod",
                                                "pcall2call",
                                                "print",
                                                "rawequal",
                                                "rawget",
                                                "rawset",
                                                "require",
                                                "select",
                                                "setfenv",
                                                "setmetatable",
                                                "string",
                                                "table",
                                                "tonumber",
                                                "tostring",
                                                "type",
                                                "unpack",
                                                "xpcall"};

// The script is named after the file's leaf name, without its directories, so messages from the
// compiler show the short name.
Script readScript(const std::string& path) {
  Outcome text = LkFileUtils::readFile(path);
  return {std::string(text.valuesOrThrow()[0].text()), LkPathUtils::leafName(path)};
}

// Adapts a pass that appends to a list into a function that returns one. The pass is a template
// argument, not a parameter, so that each instance is a plain function, which addPass can take as
// a pointer.
template <void (*pass)(const FunctionDescription&, ScriptWarnings&)>
ScriptWarnings findBy(const Script& script) {
  ScriptWarnings warnings;
  pass(CompiledScript::describe(script), warnings);
  return warnings;
}

// Conversions for scripts.

Table tableOf(const ScriptWarnings& warnings) {
  Table list;
  // A warning without a name, such as "notequals", gets an empty Value here and not an empty text.
  for (auto& [kind, name, line] : warnings)
    list.append(
        Table{{"kind", kind}, {"name", name.empty() ? Value() : Value(name)}, {"line", line}});
  return list;
}

// Indexed by the number of an Opcode, so the order must match the enum exactly: Opcode::LOADK is
// 1, and kOpcodes[1] is "LOADK".
constexpr const char* kOpcodes[] = {
    "MOVE",     "LOADK",    "LOADBOOL", "LOADNIL", "GETUPVAL", "GETGLOBAL", "GETTABLE", "SETGLOBAL",
    "SETUPVAL", "SETTABLE", "NEWTABLE", "SELF",    "ADD",      "SUB",       "MUL",      "DIV",
    "MOD",      "POW",      "UNM",      "NOT",     "LEN",      "CONCAT",    "JMP",      "EQ",
    "LT",       "LE",       "TEST",     "TESTSET", "CALL",     "TAILCALL",  "RETURN",   "FORLOOP",
    "FORPREP",  "TFORLOOP", "SETLIST",  "CLOSE",   "CLOSURE",  "VARARG"};

// Calls itself for the inner functions, so the table nests as the functions do. Instructions stay
// encoded as numbers; scripts pass the `code` list to crackInstructions to decode them.
Table tableOf(const FunctionDescription& f) {
  Table code, lines, locals, scalars, functions;
  for (const Instruction& instruction : f.code) code.append(instruction.word());
  for (int line : f.lines) lines.append(line);
  for (auto& [name, startpc, endpc] : f.locals)
    locals.append(Table{{"varname", name}, {"startpc", startpc}, {"endpc", endpc}});
  // Each constant must keep its place, even if it is nil, because instructions refer to it by
  // index. Lua tables count from 1, so the constant for Bx = 1 is at scalars[2].
  for (size_t i = 0; i < f.constants.size(); i++) scalars.set(i + 1, f.constants[i]);
  for (const FunctionDescription& inner : f.functions) functions.append(tableOf(inner));
  return {{"code", code},
          {"lines", lines},
          {"locals", locals},
          {"constants", Table{{"scalars", scalars}, {"functions", functions}}},
          {"numParams", f.numParams},
          {"is_vararg", f.varargFlags},
          {"lineDefined", f.lineDefined},
          {"lastlineDefined", f.lastlineDefined}};
}

Table crackInstructions(const Table& words) {
  Table list;
  for (const Value& word : words.items()) {
    const double number = word.number();
    // Converting a double outside the range of uint32_t is undefined in C++, so the range is
    // checked first; NaN fails the comparison too. The substitute ~0U has all six opcode bits set,
    // which gives 63, and the next check rejects that.
    const bool fits = number >= 0 && number < 0x1p32;
    const auto [opcode, A, B, C, Bx] = Instruction::of(fits ? uint32_t(number) : ~0U);
    // Six bits can hold 0 to 63, but there are just 38 opcodes. Without this check, a number such
    // as 40 would read past the end of kOpcodes.
    if (size_t(opcode) >= std::size(kOpcodes)) throw Error("It isn't an instruction");
    list.append(
        Table{{"opcode", kOpcodes[size_t(opcode)]}, {"A", A}, {"B", B}, {"C", C}, {"Bx", Bx}});
  }
  return list;
}

// Gives scripts three results: a table from each global to its line, then the two lists of
// warnings about required or declared names.
Values undeclaredGlobalsOf(const Script& script) {
  FunctionDescription description;
  try {
    description = CompiledScript::describe(script);
  } catch (const Error& error) {
    // This is the sole result after a compile error, so a script that assigns three variables gets
    // nil for the other two.
    return {Table{{error.message(), true}}};
  }
  const auto found = UndeclaredGlobals::in(description, LkLuaDecompiler::canOmitDeclaration);
  Table globals;
  for (auto& [name, line] : found.globals) globals.set(name, line);
  return {globals, tableOf(found.reqdotlua), tableOf(found.unusedglobal)};
}

// Unlike findWarningsInLuaSource, this hands a compile error to the script as a key of the result,
// so the caller must look for it there and can't rely on pcall.
Table seriousWarningsOf(std::string_view source) {
  try {
    return tableOf(LkLuaDecompiler::findSeriousWarningsInLuaSource({std::string(source)}));
  } catch (const Error& error) {
    return Table{{error.message(), true}};
  }
}

Table visibleNamesOf(std::string_view source, double line) {
  const auto found =
      VisibleNames::at(static_cast<int>(line), CompiledScript::describe({std::string(source)}));
  // `names` serves as a list and a record at once. Its numbered entries keep the order of
  // `found.names`, and ipairs skips the fields "locals" and "constants", which are sets for quick
  // lookup by name: names.locals.outer is true if `outer` is visible.
  Table names, locals, constants;
  for (auto& [name, begin, kind] : found.names) {
    names.append(Table{{"name", name}, {"line", begin}, {"kind", kind}});
    locals.set(name, true);
  }
  for (const std::string& name : found.constants) constants.set(name, true);
  names.set("locals", locals);
  names.set("constants", constants);
  return names;
}

}  // namespace

bool LkLuaDecompiler::canOmitDeclaration(std::string_view name) {
  return contains(kAllowedGlobals, name);
}

// Compiles once and shares the description between both searches. The result is grouped by kind,
// not sorted by line: globals first, then "notequals", "reqdotlua" and "unusedglobal".
ScriptWarnings LkLuaDecompiler::findSeriousWarningsInLuaSource(
    const Script& script, const UndeclaredGlobals::IsAllowed& isAllowed) {
  const FunctionDescription description = CompiledScript::describe(script);
  const auto found = UndeclaredGlobals::in(description, isAllowed);
  ScriptWarnings warnings;
  // The map is ordered by name and holds one line for each, so a global used ten times gives one
  // warning.
  for (auto& [name, line] : found.globals) warnings.push_back({"global", name, line});
  findNotEqualsBugs(description, warnings);
  std::ranges::copy(found.reqdotlua, std::back_inserter(warnings));
  std::ranges::copy(found.unusedglobal, std::back_inserter(warnings));
  return warnings;
}

// Both passes report independently, so one local can appear twice. In `local a = 1 if a then local
// a = 2 end`, the inner `a` is a "local" as well as a "shadow".
ScriptWarnings LkLuaDecompiler::findWarningsInLuaSource(const Script& script) {
  const FunctionDescription description = CompiledScript::describe(script);
  ScriptWarnings warnings;
  findUnusedLocals(description, warnings);
  findShadowLocals(description, warnings);
  return warnings;
}

std::string LkLuaDecompiler::describe(const ScriptWarning& warning) {
  // `kind` is a C string; as a string_view, it is compared by its text and not by its address.
  const std::string_view kind = warning.kind;
  if (kind == "global") return "Undeclared global " + warning.name;
  if (kind == "unusedglobal") return warning.name + " is required, but never used";
  if (kind == "reqdotlua") return "require takes a module's name, without .lua: " + warning.name;
  if (kind == "notequals") return "`not a == b` means (not a) == b; use a ~= b";
  if (kind == "shadow") return "The local " + warning.name + " hides another of this name";
  // The kinds left here are those of UnusedLocals. "loop-local" is reworded, so `i` gives "The
  // loop variable i is never read", while "local" and "parameter" are used as they are.
  const std::string what = kind == "loop-local" ? "loop variable" : std::string(kind);
  return "The " + what + " " + warning.name + " is never read; name it _ if it isn't needed";
}

void LkLuaDecompiler::addTo(ModuleRegistry& registry) {
  registry.add("LkLuaDecompiler", [](Module& module) {
    // Registers two methods for one check: "findShadowLocals" becomes findShadowLocalsInLuaSource
    // and findShadowLocalsInLuaFile. The methods run after this function has returned, so they
    // capture `find` by value.
    auto add = [&](const std::string& name, auto find) {
      method(module, (name + "InLuaSource").c_str(),
             [find](std::string source, std::optional<std::string> chunk) {
               return find(Script{std::move(source), chunk.value_or("")});
             });
      method(module, (name + "InLuaFile").c_str(),
             [find](std::string path) { return find(readScript(path)); });
    };
    // For checks that return ScriptWarnings, which must become a table before a script gets them.
    // undeclaredGlobalsOf already returns script values and so goes to `add` directly.
    auto addPass = [&](const std::string& name, ScriptWarnings (*find)(const Script&)) {
      add(name, [find](const Script& script) { return tableOf(find(script)); });
    };
    add("findUndeclaredGlobals", undeclaredGlobalsOf);
    addPass("findUnusedLocals", findBy<findUnusedLocals>);
    addPass("findShadowLocals", findBy<findShadowLocals>);
    addPass("findNotEqualsBugs", findBy<findNotEqualsBugs>);
    method(module, "findSeriousWarningsInLuaSource", seriousWarningsOf);
    // Nothing is caught here, so a script that can't be compiled raises an error in the caller.
    method(module, "findWarningsInLuaSource", [](std::string source) {
      return tableOf(findWarningsInLuaSource({std::move(source)}));
    });
    method(module, "findVisibleNamesInLuaSource", visibleNamesOf);
    method(module, "canOmitDeclaration", canOmitDeclaration);
    method(module, "getFunctionDescription",
           [](const Function& function) { return tableOf(CompiledScript::describe(function)); });
    method(module, "crackInstructions", crackInstructions);
  });
}

}  // namespace talvo
