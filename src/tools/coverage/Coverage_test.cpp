// Tests of coverage, from the lines that run to the reports.

#include "core/ModuleRegistry.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "runtime/workers/HxWorkerThread.h"
#include "testing/ErrorOf.h"
#include "testing/Simulated.h"
#include "tools/ToolsModules.h"
#include "tools/coverage/DumpCoverage.h"
#include "tools/coverage/FormatCoverage.h"
#include "tools/coverage/GcovCoverage.h"
#include "tools/coverage/HeadlessLoader.h"
#include "tools/coverage/LoadCoverage.h"
#include "tools/coverage/ObLuaCoverage.h"
#include "util/Json.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::SizeIs;

constexpr const char* kScript = R"(local isNew = ...
if isNew then
  known = 1
else
  known = 2
end
return known)";

class CoverageTest : public sim::Simulated {
 protected:
  // "Runner" is the module with which the workers of these tests start. It registers its "run"
  // handler while it is being filled, so its initMessageProcessor has nothing left to do.
  CoverageTest() {
    ModuleRegistry& modules = device.process().modules();
    ToolsModules::addTo(modules);
    modules.add("Runner", [](Module& module) {
      module.functions.emplace("initMessageProcessor", Function([](Args) {}));
      // The script runs under the name "Album.lua", which is the file that the logs then show. The
      // arguments of the request become its `...`, so the first one is `isNew`.
      HxRequestDispatcher::onMessage("run", [](Args arguments) {
        return ScriptEngine::current().runP({kScript, "Album.lua", Values(arguments)});
      });
    });
  }

  // With an empty name, this stands for the folder itself; the tests pass at("") where a folder is
  // wanted.
  std::string at(std::string_view name) const { return LkPathUtils::child(folder_, name); }
  // Returns the path, so that a call can stand where a path is needed. A second call with the same
  // name replaces the text.
  std::string write(std::string_view name, std::string_view text) const {
    EXPECT_TRUE(LkFileUtils::replaceFile(at(name), text).isData());
    return at(name);
  }
  std::string read(std::string_view name) const {
    return LkFileUtils::readFile(at(name)).valuesOrThrow()[0].toText();
  }
  // Counts only files that end in ".lcr". Files that a test writes under names such as "log" don't
  // show up here.
  std::vector<std::string> logs() {
    std::vector<std::string> paths;
    for (auto& entry : device.disk().list(folder_))
      if (entry.name.ends_with(".lcr")) paths.push_back(at(entry.name));
    return paths;
  }
  /// Returns the lines in the logs as "file:line". The logs hold no instructions, so no symbols are
  /// needed.
  static std::string linesIn(const std::vector<std::string>& logs) {
    // All logs go into one map, so a line that occurs in several of them is listed once. The map
    // is sorted, so the text doesn't depend on the order of the logs.
    FileCoverage merged;
    for (const std::string& log : logs)
      LuaCoverage::convertCoverageResults(LoadCoverage::loadCoverageFile(log), nullptr, merged);
    std::string text;
    for (auto& [file, lines] : merged)
      for (auto& [line, _] : lines) text += " " + file + ":" + std::to_string(line);
    return text;
  }

 private:
  const std::string folder_ = LkPathUtils::getStandardFilePath("temp");
};

TEST_F(CoverageTest, EachWorkerWritesWhatItHasRun) {
  // Coverage starts before the workers are made. WritesNothingWhileItIsOff shows what happens
  // without this call.
  ObLuaCoverage::start(device.process());
  auto first = make<HxWorkerThread>("Runner", "first");
  auto second = make<HxWorkerThread>("Runner", "second");
  EXPECT_EQ(outcomeOf(first->requestP("run", {true})), "data, 1");
  EXPECT_EQ(outcomeOf(second->requestP("run", {false})), "data, 2");
  // The first worker is asked by the name that ends in P and the second by the name without it;
  // both must answer alike. The first write is finished before the second worker is asked.
  AnyPromise flushed = first->requestP("DEBUG_dumpCoverageP", {at("")});
  flushed->runUntilDone();
  EXPECT_EQ(outcomeOf(second->requestP("DEBUG_dumpCoverage", {at("")})), "data, true");
  EXPECT_EQ(outcomeOf(flushed), "data, true");
  EXPECT_THAT(logs(), SizeIs(2));
  // The union of both runs: 1, 2, 3 and 7 from the first worker, and 1, 2, 5 and 7 from the
  // second.
  EXPECT_EQ(linesIn(logs()), " Album.lua:1 Album.lua:2 Album.lua:3 Album.lua:5 Album.lua:7");

  // With too little room on the simulated disk, the request must answer with an error and not hang
  // or report success.
  device.disk().faults.room = 3;
  EXPECT_THAT(outcomeOf(first->requestP("DEBUG_dumpCoverageP", {at("")})),
              testing::AllOf(HasSubstr("error, "), HasSubstr("the disk is full")));
  // The fault is lifted before the logs are counted. There are still two, so the failed write has
  // left no third log behind.
  device.disk().faults = {};
  EXPECT_THAT(logs(), SizeIs(2));
  first->close();
  second->close();
}

TEST_F(CoverageTest, WritesNothingWhileItIsOff) {
  auto worker = make<HxWorkerThread>("Runner");
  // Makes the worker run lines that a log could hold. Otherwise an empty folder would prove
  // nothing.
  outcomeOf(worker->requestP("run", {true}));
  EXPECT_EQ(outcomeOf(worker->requestP("DEBUG_dumpCoverageP", {at("")})), "data, true");
  EXPECT_THAT(logs(), SizeIs(0));
  worker->close();
}

TEST_F(CoverageTest, ReadsLogs) {
  // Each case pairs a log with the lines that count. A line without a name belongs to the name
  // before it, so ":4" after "A:3" is A.lua:4. A malformed line ends that: after "nothing", ":4"
  // no longer counts. Names without an ending get ".lua", and the lines come out sorted, 12 before
  // 9000.
  const std::pair<const char*, const char*> cases[] = {
      {"# by hand\nFoo:34", " Foo.lua:34"},
      {"A:3\n:4\n:5\nB:1\n", " A.lua:3 A.lua:4 A.lua:5 B.lua:1"},
      {":7\nA:9000\n:12", " A.lua:12 A.lua:9000"},
      {"A:3\nnothing\n:4\nA:x\n:-5", " A.lua:3"},
      {"", ""},
  };
  // Each case overwrites the same file. The log is printed with a failure, to tell which case it
  // was.
  for (auto& [log, lines] : cases) EXPECT_EQ(linesIn({write("log", log)}), lines) << log;
  // A line without a file name is ignored if it is the first of its log.
  EXPECT_EQ(linesIn({write("1", "A:3"), write("2", ":4")}), " A.lua:3");
  EXPECT_THAT(errorOf([&] { LoadCoverage::loadCoverageFile(at("missing")); }),
              HasSubstr("missing"));
}

TEST_F(CoverageTest, ChunksBelongToFiles) {
  CoverageResults results;
  // The chunks "Foo" and "folder/Foo.lua" are the same file, so their counts add up: 1 + 2 = 3.
  // "return\n1" and "my script" don't name a file and are left out.
  results.lines[1] = {{"Foo", 1}, {"folder/Foo.lua", 2}, {"return\n1", 1}, {"my script", 1}};
  results.lines[3] = {{"src/core/Value.cpp", 1}};
  FileCoverage coverage;
  LuaCoverage::transformCoverageLines(results, coverage);
  EXPECT_EQ(coverage, (FileCoverage{{"Foo.lua", {{1, 3}}}, {"Value.cpp", {{3, 1}}}}));

  // The second call adds its lines to the first log.
  const std::string log = at("both.lcr");
  EXPECT_TRUE(DumpCoverage::updateCoverageLog(results, log).isData());
  results.lines = {{8, {{"Foo", 1}}}};
  EXPECT_TRUE(DumpCoverage::updateCoverageLog(results, log, "# later").isData());
  EXPECT_EQ(read("both.lcr"), "Foo.lua:1\nValue.cpp:3\n# later\nFoo.lua:8\n");
}

TEST_F(CoverageTest, SymbolsTellWhereInstructionsLie) {
  // Two records share the hash 9001, and the later one, Album.cpp, is used. Each inner table
  // belongs to one function and gives the line of each instruction.
  const auto symbols =
      LuaCoverage::Symbols::loadSymbolsFile(write("symbols",
                                                  R"({ name = "Old.cpp", hash = 9001 }
        { name = "Album.cpp", hash = 9001, { 12, 13, [4] = 20 }, { [0] = 1, 30 } })"));
  FileCoverage coverage;
  LuaCoverage::convertCoverageResults(
      LoadCoverage::loadCoverageFile(write("log", "9001:1+2\n9001:2+1\n9001:3+1\n42:1+1\nA:1")),
      &symbols, coverage);
  EXPECT_EQ(coverage, (FileCoverage{{"Album.cpp", {{13, 1}, {30, 1}}}}));
  EXPECT_THAT(device.printed(), ElementsAre("WARN: Suspicious instruction coverage entry: 9001:3+1",
                                            "WARN: Lua symbols file may be mismatched."));
  // Lines count from index 1 up to the first gap. So 20, which is stored at 4 with nothing at 3,
  // and 1, which is stored at 0, aren't active.
  EXPECT_THAT(LuaCoverage::computeActiveLines(&symbols, "", "Album.cpp"), ElementsAre(12, 13, 30));
  // Without symbols, the active lines come from the script itself.
  EXPECT_THAT(LuaCoverage::computeActiveLines(nullptr, write("Album.lua", kScript), "Album.lua"),
              ElementsAre(1, 2, 3, 5, 7));
  EXPECT_THAT(errorOf([&] { LuaCoverage::Symbols::loadSymbolsFile(write("symbols", "{}")); }),
              HasSubstr("isn't a symbols file"));
}

TEST_F(CoverageTest, FilesBelongToSubsystems) {
  // The expected text is the subsystem and the name, or empty if the file is left out of the
  // reports. Tests, mocks and resources are left out. A name that starts with "Qb" decides the
  // subsystem whatever the folder is, except in "QbViewFooProperties", which is left out.
  const std::pair<const char*, const char*> cases[] = {
      {"app/sync/Foo.lua", "app/sync Foo.lua"},
      {"src/core/Value.cpp", "src/core Value.cpp"},
      {"lib/Foo.lua", "lib/Foo.lua Foo.lua"},
      {"Foo.lua", "(unknown) Foo.lua"},
      {"app/sync/QbFoo.lua", "sdk-namespaces QbFoo.lua"},
      {"app/FooTest.lua", ""},
      {"appTest/Foo.lua", ""},
      {"app/MockFoo", ""},
      {"app/tests/Foo.lua", ""},
      {"app/resources/Foo.lua", ""},
      {"app/Info.lua", ""},
      {"app/QbViewFooProperties.lua", ""},
      {"app/QbViewProperties.lua", "sdk-namespaces QbViewProperties.lua"},
  };
  for (auto& [path, expected] : cases) {
    auto file = PartitionCoverage(path);
    EXPECT_EQ(file ? file->subsystem + " " + file->name : "", expected) << path;
  }
}

TEST_F(CoverageTest, ReportsWhatRan) {
  const std::string source = write("Album.cpp", "if (a < b)\n  a++;\n\nb++;");
  const std::string script = write("Album.lua", kScript);
  write("sources", source + "\n" + script + "\n" + write("Empty.h", "") + "\n");
  // A line of a header or a template counts as run if it ran in any of the object files.
  const std::string head = "        -:    0:Source:",
                    others = head + "/usr/include/map\n        7:    3:}\n";
  write("gcov", head + source +
                    "\n        -:    0:Runs:1\n       1*:    1:if (a < b)\n    #####:    2:  a++;\n"
                    "        -:    3:\n    =====:    4:b++;\n" +
                    others + head + source +
                    "\n    #####:    1:if (a < b)\n       50:    2:  a++;\n" + others);
  GcovCoverage::convert({at("gcov"), at("sources"), at("symbols"), at("app.lcr")});
  write("logs", at("app.lcr") + "\n" + write("script.lcr", "Album.lua:1\n:2\n:3\n:6\n:7\n"));
  // Cuts off the file name and its folder: "/a/temp/Album.cpp" gives "/a". The folder is then left
  // to serve as the subsystem.
  const std::string root = source.substr(0, source.rfind('/', source.rfind('/') - 1));
  auto run = [&] {
    HeadlessLoader::run({at("symbols"), at("sources"), at("logs"), at("merged"), at("json"),
                         at("index.html"), at("")},
                        root + "/build/tools");
  };
  run();
  EXPECT_EQ(read("merged"), "Album.cpp:1\n:2\nAlbum.lua:1\n:2\n:3\n:6\n:7\n");

  const Table coverage = Json::to_value(read("json")).table();
  // Album.cpp has 3 active lines, of which 2 ran; Album.lua has 5, of which 1, 2, 3 and 7 ran.
  // That makes 6 of 8, or 75 percent. The numbers are written as texts, hence the quotes.
  EXPECT_EQ(Json::to_string(coverage["hit"]) + Json::to_string(coverage["active"]), "\"6\"\"8\"");
  const Table subsystem = coverage["coverage"].table()[1].table();
  EXPECT_EQ(subsystem["percent"], "75");
  const Table file = subsystem["subsystem"].table()[1].table();
  // Album.cpp comes first, with 2 of its 3 active lines.
  EXPECT_EQ(file["data"].table()["percent"], "66.666667");
  EXPECT_EQ(file["id"], source.substr(root.size() + 1));
  EXPECT_THAT(read("treemap.js"), HasSubstr("\t        $area: 3,\n\t        $part: 2,\n"));
  EXPECT_THAT(read("index.html"), HasSubstr("(75.0%)</li>"));
  EXPECT_THAT(read("index.html"), HasSubstr("(2)</li>"));
  // The page lies below the output folder, under the full path of its source.
  const std::string page =
      LkFileUtils::readFile(at("") + "/" + source + ".html").valuesOrThrow()[0].toText();
  EXPECT_THAT(page, HasSubstr("<tr class=\"h\"><td class=\"l\">1</td><td class=\"l\">1</td>"
                              "<td class=\"c\">if (a &lt; b)</td></tr>"));
  EXPECT_THAT(page, HasSubstr("<tr class=\"a\"><td class=\"l\"></td><td class=\"l\">4</td>"));
  EXPECT_THAT(
      FormatCoverage::formatPlainTextReport({{}, "Album.lua", script, {{1, 1}, {4, 1}}, {1, 2}}),
      testing::StartsWith(
          "    1 * local isNew = ...\t\n    2 - if isNew then\t\n    3     known = 1\t\n    4 ? "
          "else\t\n"));

  // This comes last, because everything above has to write. The error of the next call is about
  // its arguments, so they are checked before anything is written.
  device.disk().faults.isReadOnly = true;
  EXPECT_THAT(errorOf(run), HasSubstr("the disk is read-only"));
  EXPECT_EQ(errorOf([] { HeadlessLoader::run({"symbols"}, ""); }),
            "second argument should be a file with a list of Lua files");
}

TEST_F(CoverageTest, NamesTenSubsystemsAndStopsWhenItIsCanceled) {
  struct : RollupCoverage::Progress {
    // `done` reaches 12 after the twelfth file, and isCanceled() is true from then on. The last 3
    // of the 15 files are therefore not counted.
    void setPortionComplete(size_t done, size_t) override { isLast = done == 12; }
    bool isCanceled() override { return isLast; }
    bool isLast = false;
  } progress;
  std::vector<std::string> paths;
  for (int i = 1; i <= 15; i++) paths.push_back("src/" + std::to_string(i) + "/Foo.lua");
  const auto statistics = RollupCoverage::accumulateStatistics(
      {{"Foo.lua", {{1, 1}, {2, 1}, {9, 1}}}}, progress, paths,
      [](const std::string& path) { return PartitionCoverage(path); },
      [](auto&, auto&) {
        return std::set<int>{1, 2, 3};
      });
  EXPECT_THAT(statistics.subsystems, SizeIs(12));
  EXPECT_EQ(statistics.totals.missed, 12);
  EXPECT_THAT(statistics.toJSON_Tanbury([](auto& path) { return path; }),
              HasSubstr(" \"name\": \"src/1\", \"active\": \"3\", \"hit\": \"2\", "
                        "\"percent\": \"66.666666666667\"  \n"));
}

}  // namespace
}  // namespace talvo
