/*
 * Runs short Lua scripts through the engine of the test's own thread and compares each outcome,
 * written as one text: "data, " and the returned values, or "error, " and the message. The fixture
 * adds the tools' modules and one global, and tests that need more add globals, modules or script
 * files before the script that uses them. Waiting is measured on the clock of the simulated world,
 * which several tests also move on themselves.
 */
#include "tools/script/ScriptEngine.h"

#include "core/LkLogging.h"
#include "core/ModuleRegistry.h"
#include "net/NetModules.h"
#include "reactive/HxTimer_promises.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "testing/Simulated.h"
#include "tools/ToolsModules.h"
#include "tools/script/ScriptModules.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {
namespace {

using testing::HasSubstr;

class ScriptEngineTest : public sim::Simulated {
 protected:
  // The global returns a plain promise, so scripts have to pass it to `wait` to get its data.
  ScriptEngineTest() {
    ToolsModules::addTo(device.process().modules());
    ScriptEngine::current().setGlobal("afterDelayP", Function(HxTimer::afterDelayP));
  }
  // The fixed name is why the expected errors begin with "Test.lua:" and a line number.
  std::string run(std::string text, Values arguments = {}) {
    return outcomeOf(ScriptEngine::current().runP({std::move(text), "Test.lua", arguments}));
  }
  // The name includes ".lua", though `require` leaves it out. A failed assertion only leaves this
  // function, so the test itself would go on without the script.
  void addScript(const std::string& name, std::string_view text) {
    std::string folder = LkPathUtils::getStandardFilePath("temp");
    ASSERT_TRUE(LkFileUtils::replaceFile(LkPathUtils::child(folder, name), text).isData());
    ScriptModules::addScripts(device.process().modules(), folder);
  }
};

TEST_F(ScriptEngineTest, ValuesCross) {
  const Table album{{"title", "Müller"}, {"sizes", Table::list({1, 2.5})}, {true, "yes"}};
  ScriptEngine::current().setGlobal("same", Function([](Args values) { return Values(values); }));
  // Lua counts from 1, so `sizes[2]` is 2.5. The last nil must still arrive as a value of its own.
  EXPECT_EQ(run("local a, b = ... return a.title .. a.sizes[2], a[true], b, nil", {album, "x"}),
            "data, Müller2.5, yes, x, nil");
  // Lua turns the escape into a real zero byte. The expected text adds that byte separately,
  // because a C string would end there, and the final "|" shows that nothing after it is cut off.
  EXPECT_EQ(run("return same(nil, false, '', 'a\\0b')") + "|",
            "data, nil, false, , a" + std::string(1, '\0') + "b|");
  // Functions and objects keep their identity when C++ returns them to a script.
  EXPECT_EQ(run("local function f() end return same(f) == f, same(same) == same"),
            "data, true, true");
  EXPECT_EQ(run("local p = afterDelayP(1) return same(p) == p, p == afterDelayP(5)"),
            "data, true, false");
  // Lua 5.1's own `%s` takes only strings and numbers, but here nil and true work too. Three
  // letters of the table's text are enough, as the rest is an address that changes.
  EXPECT_EQ(run("return ('%s %s %d%% %s'):format(nil, true, 7), ('%.3s'):format({})"),
            "data, nil true 7% nil, tab");
  // A table that contains itself has no end when it is copied to C++, so the depth is limited.
  EXPECT_THAT(run("local t = {} t.t = t same(t)"),
              HasSubstr("Test.lua:1: Tables are nested too deep"));
}

TEST_F(ScriptEngineTest, FailuresKeepTheirTextAndLine) {
  ScriptEngine::current().setGlobal("fail", Function([](Value) { throw Error("Oops"); }));
  ScriptEngine::current().setGlobal("call", Function([](Function f) { return f(1); }));
  const std::pair<const char*, const char*> cases[] = {
      {"\nfail()", "Test.lua:2: Oops"},
      {"call(function()\n error('Deep') end)", "Test.lua:2: Deep"},
      {"call(fail)", "Test.lua:1: Oops"},
      {"call(7)", "Test.lua:1: bad argument #1 (function expected, got number)"},
      {"wait(afterDelayP(1):mapDataP(fail))", "Test.lua:1: Oops"},
      {"('%d'):format()", "Test.lua:1: bad argument #1 to 'format' (number expected, got string)"},
      {"return +", "Test.lua:1: unexpected symbol near '+'"},
      {"error({})", "An error that is a table, not a text"},
      {"coroutine.yield(1)", "Only a coroutine can yield"},
      {"cal(fail)",
       "Test.lua:1: attempt to read undefined global variable cal disallowed; did you mean call?"},
      {"(function() total = 1 end)()",
       "Test.lua:1: attempt to write undefined global variable total disallowed; did you mean local "
       "total?"},
      {"afterDelayP(1):mapDataB()",
       "Test.lua:1: LkPromise has no mapDataB; did you mean mapDataP?"},
      {"table.sort({2, 1}, function() wait(afterDelayP(1)) end)",
       "A function can't wait where its caller needs the answer at once"},
  };
  for (auto& [text, message] : cases)
    EXPECT_EQ(run(text), std::string("error, ") + message) << text;
  // An assignment outside of functions declares a global, even with nil. After that, functions may
  // set it too.
  EXPECT_EQ(run("known = nil (function() known = 7 end)() return known, DEBUG, DISTRIBUTION"),
            "data, 7, true, false");
}

TEST_F(ScriptEngineTest, WaitsWhileItsThreadGoesOn) {
  ScriptEngine::current().setGlobal(
      "slowly", ScriptEngine::current().asBlocking(Function([](double n) {
        return HxTimer::afterDelayP(n)->mapDataP([n] { return n * n; });
      })));
  double begin = world.now();
  // `slowly(n)` gives n * n, so the sum is 4 + 9 = 13. Level 0 keeps the position out of "Oops".
  // The outer `pcall` returns true, true, 16, of which `inner` gets the second true.
  EXPECT_EQ(run(R"(
    local failed = {pcall(function() slowly(1) error("Oops", 0) end)}
    local squares = coroutine.wrap(function()
      for n = 2, 3 do coroutine.yield(slowly(n)) end
    end)
    local sum = squares() + squares()
    local isWell, inner = pcall(pcall, slowly, 4)
    return failed[1], failed[2], sum, isWell, inner, select("#", pcall(function() end))
  )"),
            "data, false, Oops, 13, true, true, 1");
  // The waits follow one another: 1 + 2 + 3 + 4 = 10.
  EXPECT_NEAR(world.now() - begin, 10, 1);
}

TEST_F(ScriptEngineTest, EndlessRecursionFails) {
  // The `+ 1` matters: a plain `return f()` is a tail call, which reuses its stack frame and would
  // run forever.
  EXPECT_THAT(run("local function f() return f() + 1 end f()"), HasSubstr("stack overflow"));
  // The deepest `pcall` catches the error, and each level above hands on the same message, so the
  // position appears just once.
  EXPECT_EQ(run("local function f() return (select(2, pcall(f))) end return f()"),
            "data, Test.lua:1: stack overflow");
  // Each coroutine has a Lua stack of its own, so a limit for one stack wouldn't end this. The
  // case below likewise starts a new coroutine after every 150 nested calls.
  EXPECT_THAT(run("local function f() coroutine.wrap(f)() end f()"), HasSubstr("stack overflow"));
  // Functions of Lua's library that call back into a script need much of the thread's stack.
  EXPECT_THAT(run("local function f(n) return (('x'):gsub('x', function() "
                  "if n > 0 then f(n - 1) else coroutine.wrap(f)(150) end end)) end f(150)"),
              HasSubstr("stack overflow"));
}

TEST_F(ScriptEngineTest, WhatWouldCrashTheLibraryFails) {
  // Each `a?` matches one letter and makes the matcher call itself once more, up to 300,000 levels
  // deep. `match` has no plain mode, so its extra `true` doesn't help.
  const std::string items = "local text, items = ('a'):rep(300000), ('a?'):rep(300000) ";
  for (const char* call :
       {"text:find(items)", "text:match(items)", "text:gsub(items, '')", "text:gmatch(items)()",
        "text:gfind(items)()", "text:match(items, 1, true)"})
    EXPECT_EQ(run(items + call), "error, Test.lua:1: pattern too complex") << call;
  // With `true`, `find` compares plain text, so the length doesn't matter: 300,000 times two
  // characters is 600,000.
  EXPECT_EQ(run(items + "return (items .. text):find(items, 1, true)"), "data, 1, 600000");
  // The first two ranges have more values than a 32-bit int can count: 2^31 and 2^31 + 1. The
  // third fits, but is still too many for the stack.
  for (const char* range : {"0, 2^31 - 1", "-2^31", "1, 1e5"})
    EXPECT_EQ(run("unpack({}, " + std::string(range) + ")"),
              "error, Test.lua:1: too many results to unpack");
  EXPECT_EQ(run("return unpack({1, 2, 3}, 2)"), "data, 2, 3");
  // The text before the colon isn't counted, so the missing pattern is argument 1.
  EXPECT_EQ(run("('a'):find()"),
            "error, Test.lua:1: bad argument #1 to 'find' (string expected, got no value)");
}

TEST_F(ScriptEngineTest, OneThatWantsAllMemoryFails) {
  // 26 doublings make 2^26 bytes, or 64 MiB. The last line joins its copies in one step, which
  // asks for a single string of about 1 GiB.
  EXPECT_THAT(run("local a = 'x' for i = 1, 26 do a = a .. a end "
                  "return a..a..a..a..a..a..a..a..a..a..a..a..a..a..a..a..a"),
              HasSubstr("not enough memory"));
  // The same engine must still work after the failure.
  EXPECT_EQ(run("return 1"), "data, 1");
}

TEST_F(ScriptEngineTest, StopsWhenNobodyWantsItOrItIsTold) {
  ScriptEngine& engine = ScriptEngine::current();
  AnyPromise run = engine.runP({"wait(afterDelayP(1)) reached = true"});
  // Closing the only request while the script waits stops it, so `reached` is never set. Reading
  // it from C++ gives an empty value, not the error that a script would get.
  run->whenResolvedDo([] {})->runUntilDone()->close();
  world.runFor(2);
  EXPECT_EQ(engine.global("reached"), Value());

  int looks = 0;
  engine.stopWhen([&] { return ++looks > 3; });
  // The fourth look and all later ones return true. The script must end although its `pcall`
  // catches errors in an endless loop.
  EXPECT_THAT(this->run("while true do pcall(function() while true do end end) end"),
              HasSubstr("stopped"));
}

TEST_F(ScriptEngineTest, RequiresModulesAndScripts) {
  device.process().modules().add("Echo", [](Module& module) {
    module.functions.emplace("twice", Function([](double n) { return 2 * n; }));
  });
  // The first line isn't Lua and has to be skipped. `require` also sets a global with the script's
  // name, which the test uses without assigning it.
  addScript("Helper.lua",
            "#!/usr/bin/talvo\nlocal Helper = {version = 3} "
            "function Helper.thrice(n) return 3 * n end return Helper");
  addScript("Loop.lua", "return require 'Loop'");
  EXPECT_EQ(run("local Echo = require 'Echo' return Echo.twice(4)"), "data, 8");
  EXPECT_EQ(
      run("require 'Helper' return Helper.thrice(4), require 'Helper' == Helper, Helper.version"),
      "data, 12, true, 3");
  // C++ can call the functions of such a script like those of any module.
  EXPECT_EQ((*ModuleRegistry::load("Helper").function("thrice"))(5)[0], Value(15));
  EXPECT_THAT(run("require 'Loop'"), HasSubstr("The script Loop requires itself"));
  EXPECT_THAT(run("require '../Helper'"), HasSubstr("module '../Helper' not found"));
}

TEST_F(ScriptEngineTest, AsksWorkers) {
  device.process().modules().add("Echo", [](Module&) {
    HxRequestDispatcher::onMessage("echo", [](Args values) { return Values(values); });
  });
  // `requestB` doesn't wait: its answer reaches `heard` through the callback while the script
  // waits for `requestP`. The nil between "a" and 5 must not shorten the answer.
  EXPECT_EQ(run(R"(
    require "HxWorkerThread"
    local echo = HxWorkerThread.make("Echo")
    wait(echo:threadIsReadyP())
    local node, heard = echo:requestB("echo", 7)
    node:onDataB(function(value) heard = value end)
    local a, b, c = wait(echo:requestP("echo", "a", nil, 5))
    return a, b, c, heard, node:valueNow()
  )"),
            "data, a, nil, 5, 7, 7");
}

TEST_F(ScriptEngineTest, AsksServers) {
  NetModules::addTo(device.process().modules());
  // The server returns the method and the body, so a GET without a body gives "GET " with a space
  // at its end. The content type counts as JSON despite its parameter.
  device.serve("https://photos.example", [](const HttpRequest& request) {
    return HttpResponse{.headers = {{"Content-Type", "application/json;version=1"}},
                        .body = request.method + " " + std::string(request.body.view())};
  });
  EXPECT_EQ(run(R"(
    require "HxHttpClient"
    local url = "https://photos.example"
    local got = wait(HxHttpClient.getP(url, nil, "High"))
    local sent, info = wait(HxHttpClient.putP(url, "Norway", {requestMethod = "POST"}))
    return got, sent, HxHttpClient.responseContentTypeIsJson(info)
  )"),
            "data, GET , POST Norway, true");
}

TEST_F(ScriptEngineTest, SwitchesLogsAndFilters) {
  addScript("Twice.lua", "return {times = function(n) return 2 * n end}");
  // The filter is given as text, script and function, and this script never requires Twice itself.
  EXPECT_EQ(run(R"(
    require "HxCapabilities"
    require "LkLogging"
    HxCapabilities.setCapability("store", "new")
    HxCapabilities.addFilter("size", "me", "Twice.times")
    LkLogging.log("HxRequestDispatcher"):setLevel("DEBUG")
    return HxCapabilities.getCapability("store"), HxCapabilities.callFilters("size", 4)
  )"),
            "data, new, 8");
  EXPECT_EQ(LkLogging::log("HxRequestDispatcher").level(), LkLogging::DEBUG);
}

TEST_F(ScriptEngineTest, HasWhatTheLanguageLacks) {
  // The place is one string with a comma, which `split` divides. `upper` must also change the "ü",
  // and time 0 is the start of 2001, not of 1970.
  EXPECT_EQ(run(R"(
    require "Json" require "LkDate" require "LkDirectoryEnumerator" require "LkFileUtils"
    require "LkPathUtils" require "LkStringUtils"
    local folder = LkPathUtils.child(LkPathUtils.getStandardFilePath("temp"), "Müller")
    LkFileUtils.mkdir(folder)
    LkFileUtils.replaceFile(LkPathUtils.child(folder, "a.json"), '{"places": ["Oslo, Bergen"]}')
    local files = LkDirectoryEnumerator.files(folder)
    local places = Json.to_value(LkFileUtils.readFile(files[1])).places
    return #files, LkPathUtils.leafName(files[1]), LkFileUtils.exists(folder),
      LkStringUtils.upper(LkPathUtils.leafName(folder)), LkStringUtils.split(places[1], ", ")[2],
      LkDate.timeInIso8601FormatWithTimeZone(0)
  )"),
            "data, 1, a.json, directory, MÜLLER, Bergen, 2001-01-01T00:00:00+00:00");
}

TEST_F(ScriptEngineTest, RefusesPrecompiledChunks) {
  EXPECT_THAT(run("return loadstring(string.dump(function() end))"),
              HasSubstr("Precompiled scripts can't be run"));
  // These four bytes begin every precompiled Lua 5.1 chunk, so they are enough to be refused.
  EXPECT_EQ(run("\x1bLua"), "error, Precompiled scripts can't be run");
  // `loadstring` returns nil and the message for a syntax error, and doesn't raise it. Text
  // without a name is called "prompt".
  EXPECT_EQ(run("return (loadstring('return 5'))(), loadstring('+')"),
            "data, 5, nil, prompt:1: unexpected symbol near '+'");
}

TEST_F(ScriptEngineTest, NothingIsLeftOfWhatHoldsOneAnother) {
  // The promise holds the function and the function holds the promise, a circle through both C++
  // and Lua. `p` is declared first so that the function captures the local.
  run("local p p = afterDelayP(1):mapDataP(function() return p end) kept = p");
  // Here the promise of the circle is still pending when its script ends.
  run("kept2 = afterDelayP(60):mapDataP(function() return kept2 end) wait(afterDelayP(1))");
  ScriptEngine::current().runP({"held = afterDelayP(100) wait(held)"})->runUntilDone();
  world.runUntilQuiet();
}

}  // namespace
}  // namespace talvo
