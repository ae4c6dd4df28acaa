/*
 * Tests the linter from both sides: warningsIn calls the C++ functions directly, while run
 * executes Lua scripts that require the module and call its methods. Script results are compared
 * as one text, such as "data, 1, A.lua", where "data" marks success and the returned values
 * follow. The cases cover which faults are found and on which line, very long scripts, visible
 * names, function descriptions and compile errors.
 */
#include "tools/lint/LkLuaDecompiler.h"

#include "testing/Simulated.h"
#include "tools/ToolsModules.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAreArray;

class LkLuaDecompilerTest : public sim::Simulated {
 protected:
  LkLuaDecompilerTest() { ToolsModules::addTo(device.process().modules()); }

  /// Returns each warning as "line kind name".
  static std::vector<std::string> warningsIn(const std::string& text) {
    const Script script{text, "Test.lua"};
    std::vector<std::string> found;
    // Joins the serious warnings and the others, so a case sees the kinds of both functions and
    // fails on an unexpected one from either.
    for (auto warnings : {LkLuaDecompiler::findSeriousWarningsInLuaSource(script),
                          LkLuaDecompiler::findWarningsInLuaSource(script)})
      for (auto& [kind, name, line] : warnings)
        found.push_back(std::to_string(line) + " " + kind + (name.empty() ? "" : " ") + name);
    return found;
  }
  std::string run(const std::string& text) {
    return outcomeOf(ScriptEngine::current().runP({text, "Test.lua"}));
  }
};

// Each case lists all the warnings its script should give. An empty list therefore checks that
// correct code, or code that can't be judged, isn't reported.
TEST_F(LkLuaDecompilerTest, FindsFaultsWithTheirLines) {
  const struct {
    const char* script;
    std::vector<std::string> warnings;
  } cases[] = {
      {"local t = {} for k, v in pairs(t) do print(k, v) end", {}},
      // Globals.
      {"print(1)\nprint(titel)", {"2 global titel"}},
      {"title = 1 function f() return title end", {}},
      {"return function()\n title = 1 end", {"2 global title"}},
      {"return function() return x end,\nx", {"2 global x"}},
      {"require 'Album' return function() return Album.title end", {}},
      {"\nrequire 'Album'", {"2 unusedglobal Album"}},
      {"local a = require 'Album' return a", {}},
      {"declare 'C:x'", {}},
      {"return require 'Album.lua'", {"1 reqdotlua Album.lua"}},
      // Comparisons.
      {"local a = ...\nreturn not a == 1", {"2 notequals"}},
      {"local a = ... return 'x' == not a", {"1 notequals"}},
      {"local a, b = ... return not a == true, not a == b, not (a == 1)", {}},
      // Locals that nobody reads.
      {"local a\na = 1", {"2 local a"}},
      {"return function(a,\nb, _) return b end", {"1 parameter a"}},
      {"for i = 1, 2 do end for k, v in pairs({}) do print(v) end",
       {"1 loop-local i", "1 loop-local k"}},
      {"local f, a, b, c = ... f(a) f(b .. c)", {}},
      {"local a = 1 return function() return a end", {}},
      {"local a = not print()\nlocal b = 1 + #print()", {"1 local a", "2 local b"}},
      {"local a\nlocal function f()\nreturn a end", {"3 local f"}},
      {"return function(...) return ... end, function(...) local arg = {...} return arg end", {}},
      // A table that is only filled is unused. It counts as used if others can see it.
      {"local t = {1, {}}\nt.x = 1", {"1 local t"}},
      {"local a, b = {}, {} a.x = b", {"1 local a"}},
      {"for _ in pairs({}) do end local t = {} t.x = 1", {"1 local t"}},
      {"local t, x = {}, 1 local function f() return x end f() t.x = 1", {"1 local t"}},
      {"local t = f() t.x = 1 function f() end", {}},
      {"cache = {} local t = cache t.x = 1", {}},
      {"cache = {} local t = cache.a or {} t.x = 1", {}},
      {"local t = {} t = cache t.x = 1 cache = t", {}},
      // Locals that hide others.
      {"local a = 1 if a then\nlocal a = 2 print(a) end", {"2 shadow a"}},
      {"do local a = 1 print(a) end local a = 2 return a, function(a) return a end", {}},
      {"for i = 1, 2 do for j = 1, i do for _ = 1, j do end end end", {}},
  };
  // The order isn't compared, because warnings come grouped by pass and not by line. The script is
  // printed on failure, to tell which case it was.
  for (auto& [script, warnings] : cases)
    EXPECT_THAT(warningsIn(script), UnorderedElementsAreArray(warnings)) << script;
}

TEST_F(LkLuaDecompilerTest, ReadsLongScripts) {
  std::string list = "return {";
  // Lua stores list elements in batches of 50, so this takes 25850 / 50 = 517 batches. Operand C
  // of SETLIST has 9 bits and holds at most 511; for later batches, Lua puts the number in a word
  // of its own after the instruction. The word 517 is 8 * 64 + 5, and 5 is the opcode GETGLOBAL,
  // so a linter that took it for an instruction would report a second global.
  for (int i = 0; i < 25850; i++) list += "1,";
  EXPECT_THAT(warningsIn(list + "}, x"), ElementsAre("1 global x"));
  std::string locals;
  // Each `a` ends before the next begins, so none hides another, and the 30000 warnings are all
  // for unread locals. A pass that compared each local with all earlier ones would get very slow
  // here.
  for (int i = 0; i < 30000; i++) locals += "do local a = 1 end ";
  EXPECT_EQ(warningsIn(locals).size(), 30000) << "in a moment";
}

TEST_F(LkLuaDecompilerTest, NamesWhatIsVisibleAtALine) {
  const std::string text = R"(
    require "LkLuaDecompiler"
    local names = LkLuaDecompiler.findVisibleNamesInLuaSource([[
      local outer = title.main
      function f(a, b)
        local c = 1
        for i = 1, 2 do
          print(c, i)
        end
        return c, outer
      end
      return f
    ]], ...)
    local text = {}
    for _, name in ipairs(names) do text[#text + 1] = name.name .. " " .. name.kind end
    return table.concat(text, ", ") .. (names.constants.main and names.locals.outer and "" or "?"))";
  auto at = [&](int line) {
    return outcomeOf(ScriptEngine::current().runP({text, "Test.lua", {line}}));
  };
  // `c` isn't visible yet on the line that defines it. The names come innermost first, and `outer`
  // counts as an upvalue inside `f`.
  EXPECT_EQ(at(3), "data, b param, a param, outer upvalue");
  EXPECT_EQ(at(5), "data, i local, c local, b param, a param, outer upvalue");
  EXPECT_EQ(at(9), "data, outer local");
  EXPECT_THAT(at(0), HasSubstr("line must be a valid number"));
}

TEST_F(LkLuaDecompilerTest, DescribesFunctionsToScripts) {
  EXPECT_EQ(run(R"(require "LkLuaDecompiler"
    local function f(a, ...) return function() return a .. "x" end end
    local about = LkLuaDecompiler.getFunctionDescription(f)
    local inner = about.constants.functions[1]
    local names = {about.numParams, about.is_vararg ~= 0, about.locals[1].varname, inner.lines[1]}
    for _, instruction in ipairs(LkLuaDecompiler.crackInstructions(inner.code)) do
      names[#names + 1] = instruction.opcode
    end
    names[#names + 1] = inner.constants.scalars[LkLuaDecompiler.crackInstructions(inner.code)[2].Bx + 1]
    for i, name in ipairs(names) do names[i] = tostring(name) end
    return table.concat(names, " "))"),
            "data, 1 true a 2 GETUPVAL LOADK CONCAT RETURN RETURN x");
  // `print` isn't written in Lua, so it has no instructions to describe.
  EXPECT_THAT(run("require 'LkLuaDecompiler' LkLuaDecompiler.getFunctionDescription(print)"),
              HasSubstr("It isn't the function of a script"));
}

TEST_F(LkLuaDecompilerTest, ScriptsAskForOneKindOfFault) {
  const std::string path = LkPathUtils::child(LkPathUtils::getStandardFilePath("temp"), "Foo.lua");
  const std::string text = "local a = 1 if not a == 1 then\nlocal a = 2 end";
  ASSERT_TRUE(LkFileUtils::replaceFile(path, text).isData());
  ScriptEngine::current().setGlobal("path", path);
  ScriptEngine::current().setGlobal("text", text);
  // Each number adds the warnings from the file to those from the text, so 1 + 1 = 2 shows that
  // both variants work.
  EXPECT_EQ(run(R"(require "LkLuaDecompiler"
    local found = {}
    for _, name in ipairs {"findUnusedLocals", "findShadowLocals", "findNotEqualsBugs"} do
      local warnings = LkLuaDecompiler[name .. "InLuaFile"](path)
      found[#found + 1] = warnings[1].line .. " " .. warnings[1].kind
      found[#found + 1] = #warnings + #LkLuaDecompiler[name .. "InLuaSource"](text)
    end
    return unpack(found))"),
            "data, 2 local, 2, 2 shadow, 2, 1 notequals, 2");
}

TEST_F(LkLuaDecompilerTest, TellsScriptsWhatDoesNotCompile) {
  // `next` returns the table's first key and value: the message and true. Here the compile error
  // is a result, whereas the call after it raises one.
  EXPECT_EQ(run("require 'LkLuaDecompiler' return "
                "next(LkLuaDecompiler.findSeriousWarningsInLuaSource '+')"),
            "data, prompt:1: unexpected symbol near '+', true");
  EXPECT_THAT(run("require 'LkLuaDecompiler' LkLuaDecompiler.findWarningsInLuaSource '+'"),
              HasSubstr("unexpected symbol near '+'"));
  // The globals come as a table from name to line, and the second result lists the modules
  // required by a file name.
  EXPECT_EQ(run("require 'LkLuaDecompiler' "
                "local globals, files = LkLuaDecompiler.findUndeclaredGlobalsInLuaSource("
                "'return x, require [[A.lua]]', 'Foo.lua') return globals.x, files[1].name"),
            "data, 1, A.lua");
}

}  // namespace
}  // namespace talvo
