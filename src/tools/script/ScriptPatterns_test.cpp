/*
 * Checks the pattern functions for scripts against those of a plain Lua engine. Random scripts
 * full of valid and broken patterns run once in each engine, and both outcomes, errors included,
 * have to be the same text. A second test starts a search that would take far too long, and
 * expects it to end with an error once the engine is told to stop.
 */
#include "tools/script/ScriptPatterns.h"

#include <random>

#include "testing/Seeds.h"
#include "testing/Simulated.h"
#include "tools/script/ScriptEngine.h"
#include "tools/script/ScriptValues.h"

namespace talvo {
namespace {

using ScriptPatternsTest = sim::Simulated;

/// Runs a script with Lua's own functions, to compare the results.
std::string runPlain(const std::string& text) {
  std::unique_ptr<lua_State, void (*)(lua_State*)> lua(luaL_newstate(), lua_close);
  luaL_openlibs(lua.get());
  // The chunk has the same name that ScriptValues::compile gives to a text without a name, so that
  // positions in error messages agree.
  const bool isWell = luaL_loadbuffer(lua.get(), text.data(), text.size(), "=prompt") == 0 &&
                      lua_pcall(lua.get(), 0, 1, 0) == 0;
  size_t size = 0;
  const char* result = lua_tolstring(lua.get(), -1, &size);
  return (isWell ? "data, " : "error, ") + std::string(result ? result : "", size);
}

TEST_F(ScriptPatternsTest, GiveWhatTheEnginesOwnGive) {
  constexpr const char* kPieces[] = {
      "a",  "b",    "a",    "b",       ".",     "%a",     "%A",   "%s", "%d",
      "%z", "[ab]", "[^a]", "[a-c%d]", "[]]",   "[^]a]",  "[a-]", "(",  ")",
      "()", "%1",   "%2",   "%bab",    "%f[a]", "%f[%z]", "^",    "$",  "%",
      "[",  "%.",   "\\0",  "\\200",   "-",     "*",      "+",    "?",  "%b"};
  // Three of the seven choices are empty, so that many items stand without a repetition.
  constexpr const char* kRepeats[] = {"", "", "", "*", "+", "-", "?"};
  constexpr const char* kTexts[] = {"", "a", "abba", "aabbab 12", "a\\0b", "cab\\200ba", "]a-b]"};
  constexpr const char* kReplacements[] = {
      "'<%0>'",
      "'%1%2'",
      "'x%'",
      "7",
      "{a = 1, b = false}",
      "{a = {}}",
      "nil",
      "function(...) return select('#', ...) .. tostring((...)) end",
      "function() end"};
  constexpr const char* kLimits[] = {"nil", "1", "3"};
  for (uint64_t seed : seeds(300)) {
    std::mt19937_64 random(seed);
    auto any = [&](const auto& of) { return std::string(of[random() % std::size(of)]); };
    std::string script =
        "local results = {} local function note(...) for i = 1, select('#', ...) do "
        "results[#results + 1] = tostring((select(i, ...))) end end\n";
    for (int i = 0; i < 40; i++) {
      std::string pattern;
      for (size_t items = random() % 5; items > 0; items--) pattern += any(kPieces) + any(kRepeats);
      const std::string text = "'" + any(kTexts) + "'";
      // Gives -4 to 4, which includes zero and places before the beginning and behind the end of
      // the shorter texts.
      const std::string from = std::to_string(static_cast<int>(random() % 9) - 4);
      const std::string calls[] = {"string.find(" + text + ", '" + pattern + "', " + from + ")",
                                   "string.match(" + text + ", '" + pattern + "', " + from + ")",
                                   "string.gsub(" + text + ", '" + pattern + "', " +
                                       any(kReplacements) + ", " + any(kLimits) + ")",
                                   "(function() for a, b in string.gmatch(" + text + ", '" +
                                       pattern + "') do note(a, b) end end)()"};
      // With pcall, a broken pattern adds false and its message to the results, and the script
      // goes on with the next call.
      script += "note(pcall(function() return " + any(calls) + " end))\n";
    }
    script += "return table.concat(results, '|')";
    EXPECT_EQ(outcomeOf(ScriptEngine::current().runP({script})), runPlain(script))
        << "seed " << seed << "\n"
        << script;
  }
}

// Each "a?" can take a letter or not, so the search would go through an exponential number of
// combinations before all forty stay empty.
TEST_F(ScriptPatternsTest, CanBeStopped) {
  int looks = 0;
  ScriptEngine::current().stopWhen([&] { return ++looks > 3; });
  EXPECT_THAT(outcomeOf(ScriptEngine::current().runP(
                  {"return (('a'):rep(40)):find(('a?'):rep(40) .. ('a'):rep(40))"})),
              testing::HasSubstr("stopped"));
}

}  // namespace
}  // namespace talvo
