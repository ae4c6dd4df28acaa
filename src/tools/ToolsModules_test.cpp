#include "tools/ToolsModules.h"

#include "core/ModuleRegistry.h"
#include "docstore/DocStoreModules.h"
#include "runtime/RuntimeModules.h"
#include "runtime/workers/HxRequestTestHandler.h"
#include "testing/Simulated.h"
#include "tools/script/ScriptEngine.h"
#include "tools/script/ScriptModules.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {
namespace {

/// What scripts can do with the modules of the app.
class ToolsModulesTest : public sim::Simulated {
 protected:
  ToolsModulesTest() {
    ModuleRegistry& modules = device.process().modules();
    RuntimeModules::addTo(modules);
    DocStoreModules::addTo(modules);
    HxRequestTestHandler::addTo(modules);
    ToolsModules::addTo(modules);
  }
  std::string run(const std::string& text) {
    return outcomeOf(ScriptEngine::current().runP({text, "Test.lua"}));
  }
};

TEST_F(ToolsModulesTest, ValuesAndFiles) {
  const std::pair<const char*, const char*> cases[] = {
      {"HxRatio.add({1, 10}, {5, 3})[2]", "30"},
      {"HxZString.fromZString('$$$/Count=^1 of {all}', 3)", "3 of {all}"},
      {"HxZString.fromZString({'$$$/Count=^1 of {all}', all = 5}, 3)", "3 of 5"},
      {"Json.to_string({a = {1, true}})", "{\"a\":[1,true]}"},
      {"LkData.make('photo'):length(), LkData.make('photo'):toText()", "5, photo"},
      {"LkData.digest('', 'MD5')", "d41d8cd98f00b204e9800998ecf8427e"},
      {"LkDate.timeInIso8601Format(0), LkDate.dateInIso8601Format(0, true)",
       "2001-01-01T00:00:00.000Z, 2001-01-01"},
      {"LkDate.differenceInDays('2001-01-01', '2001-02-01')", "31"},
      {"LkDate.splitIso8601DateUptoSeconds('2001-01-01T00:00:00.5Z')", "2001-01-01T00:00:00, .5Z"},
      {"#LkIdGenerator.uuidInLowercaseHex()", "32"},
      {"LkFileUtils.splitFolderAndFile('/a/b.jpg', true)", "/a, b.jpg"},
      {"LkFileUtils.fileAttributesAtPath('/nothing'), LkFileUtils.exists('/nothing')", "nil, nil"},
      {"LkPrefs.set('size', 7), LkPrefs.get('size'), LkPrefs.prefB('size'):valueNow()",
       "nil, 7, 7"},
      {"LkStringUtils.decodeBase64AsString(LkStringUtils.encodeBase64(LkData.make('a')))", "a"},
      {"LkStringUtils.escapeHtml('<b>')", "&lt;b&gt;"},
      {"LkTableUtils.derefOpt({a = {b = 3}}, 'a', 'b')", "3"},
      {"LkTableArchiving.simpleTableFromChunkString('{ 4, }')[1]", "4"},
  };
  for (const char* module :
       {"HxRatio", "HxZString", "Json", "LkData", "LkDate", "LkFileUtils", "LkIdGenerator",
        "LkPathUtils", "LkPrefs", "LkStringUtils", "LkTableArchiving", "LkTableUtils"})
    run("require '" + std::string(module) + "'");
  for (const auto& [expression, expected] : cases)
    EXPECT_EQ(run(std::string("return ") + expression), std::string("data, ") + expected)
        << expression;
  EXPECT_THAT(run("LkPathUtils.checkedChild('/a', '../b')"),
              testing::StartsWith("error, Test.lua:1: "));
}

TEST_F(ToolsModulesTest, WhatWaitsAndWhatChanges) {
  EXPECT_EQ(run(R"(
    require "HxIdle" require "HxTimer" require "HxUnknown" require "LkPromises" require "LkReactive"
    local seen = {}
    local function note(text) seen[#seen + 1] = text end
    local source = LkReactive.sourceE()
    local doubled = source:mapE(function(n) return 2 * n end):onDataE(note)
    source:post(4)
    local album = LkReactive.variableB("Norway")
    local shown = album:mapB(function(name) return name .. "!" end)
    album:set("Sweden")
    note(shown:valueNow())
    HxIdle.doLater(function() note("later") end)
    HxTimer.afterDelayDo(1, function() note("much later") end)
    local promise, resolve = LkPromises.promiseP()
    HxTimer.afterDelayDo(2, function() resolve("data", "done") end)
    note(wait(promise))
    local function addOneP(n) return LkPromises.resolvedPromiseP("data", n + 1) end
    note(wait(LkPromises.mapArrayP(addOneP, {1, 2}))[2])
    local unknown = HxUnknown.value()
    note(tostring(HxUnknown.isUnknown(unknown.photos.count)))
    source:close()
    return unpack(seen)
  )"),
            "data, 8, Sweden!, later, much later, done, 3, true");
}

TEST_F(ToolsModulesTest, LeakDumpsDoNotShowWhatScriptsNoLongerUse) {
  EXPECT_EQ(run(R"(
    require "HxIdle" require "HxLeakCheck" require "LkFileUtils"
    local function countPromises()
      local dump = LkFileUtils.readFile(HxLeakCheck.dumpThisUniverseWithOptions {gc_limit = 3})
      return tonumber(dump:match 'KV_value_LkPromise\tnumber\t(%d+)')
    end
    local function waitOften() for _ = 1, 20 do wait(HxIdle.asapP()) end end
    waitOften()
    local before = countPromises()
    waitOften()
    return countPromises() - before
  )"),
            "data, 0");
}

TEST_F(ToolsModulesTest, WorkersAreScriptsToo) {
  const std::string folder = LkPathUtils::getStandardFilePath("temp");
  ASSERT_TRUE(LkFileUtils::replaceFile(LkPathUtils::child(folder, "Adder.lua"), R"(
    require "HxRequestDispatcher" require "HxTimer"
    local sum = 0
    HxRequestDispatcher.onMessageNoCancel("add", function(n) sum = sum + n end)
    HxRequestDispatcher.onMessage("sum", function()
      return HxTimer.afterDelayP(1):mapDataP(function() return sum end)
    end)
    return {initMessageProcessor = function(first) sum = tonumber(first) end}
  )")
                  .isData());
  ScriptModules::addScripts(device.process().modules(), folder);
  EXPECT_EQ(run(R"(
    require "HxWorkerThread"
    local adder = HxWorkerThread.make("Adder", "30")
    local known = wait(adder:requestP("add", 12))
    local echo = HxWorkerThread.make("HxRequestTestHandler")
    local counted = echo:requestB {message = "counterE", arguments = {7, 7}, startingValue = "none"}
    local before = counted:valueNow()
    local absent = echo:requestB {
      message = "counterE", arguments = {1, 1}, startingValue = HxWorkerThread.kNilValue}
    local sum = wait(adder:requestP("sum"))
    return known, before, counted:valueNow(), select("#", absent:valueNow()), sum
  )"),
            "data, true, none, 7, 1, 42");
}

TEST_F(ToolsModulesTest, Stores) {
  EXPECT_EQ(run(R"(
    require "HxDocStore" require "HxUnknown" require "ZuDocStore"
    local id = ("7"):rep(32)
    local slots = HxDocStore.atPath(":memory:")
    local photo = slots:docValueB(id)
    local isUnknown = HxUnknown.isUnknown(photo:valueNow())
    wait(slots:setDocValueP({_id = id, _slot = "main", caption = "Fjord"}))
    wait(slots:applyOverlayP({_id = id, _slot = "main", stars = 5}))
    local document = wait(slots:docValueP(id))
    local store = ZuDocStore.make(":memory:")
    local overlay = {docType = "album", docId = id, overlay = {name = "Norway"}}
    wait(store:applyOverlayToDocumentP(overlay))
    local changed = wait(store:changedDocsP({fromChangeCounter = 0}))
    slots:close() store:close()
    return isUnknown, document.caption, document.stars, type(changed)
  )"),
            "data, true, Fjord, 5, table");
}

}  // namespace
}  // namespace talvo
