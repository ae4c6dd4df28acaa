/*
 * Runs the leak check on a simulated device and reads the dumps back from its disk. The tests
 * cover the text of a single dump, the repeated dumps of the main thread and a worker into shared
 * files, and two cases that must fail: a full disk and a distribution build. Files are numbered as
 * they are made, so the list of their names also tells how many dumps were started.
 */
#include "runtime/diagnostics/HxLeakCheck.h"

#include <algorithm>

#include "runtime/RuntimeModules.h"
#include "runtime/diagnostics/HxFindSymbolInUniverse.h"
#include "runtime/workers/HxRequestTestHandler.h"
#include "runtime/workers/HxWorkerThread.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

// The space in the class name matters: the labels in the dump keep it, while the object's own name
// drops it, as in userdata_1_Leftover.
struct Leftover final : Closeable {
  std::string_view className() const noexcept override { return "Left over"; }
};

struct LeakCheck : sim::Simulated {
  std::string read(const std::string& path) { return device.disk().Files::read(path); }
  std::vector<std::string> dumps() {
    std::vector<std::string> names;
    for (auto& entry : device.disk().list(device.disk().folders().paths.find("caches")->second +
                                          "/leaks.noindex"))
      names.push_back(entry.name);
    // The numbers have leading zeros, so the order by name is also the order by age.
    std::ranges::sort(names);
    return names;
  }
};

TEST_F(LeakCheck, dumpsValuesAndLiveObjects) {
  auto object = make<Leftover>();
  const Value kept(object);
  HxFindSymbolInUniverse::addRoot("cfg", [kept] {
    return Value(
        Table{{"answer", 42}, {"lines", "a\r\n\t b" + std::string(200, 'x')}, {"object", kept}});
  });
  const std::string dump = read(HxLeakCheck::dumpThisUniverseWithOptions());
  EXPECT_THAT(dump, StartsWith("LUABYTES\tlmsize\tnumber\t"));
  // The text has 6 characters before the first x. Cut to 160, it keeps 154 of the 200, and the run
  // of white space becomes one space. Left as they are, the line break and the tab would upset the
  // dump's lines and fields.
  EXPECT_THAT(dump, HasSubstr("\n_G/KV_value_cfg/\tKV_key\tstring\tanswer\n"
                              "\tKV_value_answer\tnumber\t42\n"
                              "\tKV_key\tstring\tlines\n"
                              "\tKV_value_lines\tstring\ta b" +
                              std::string(154, 'x') + "\n"));
  EXPECT_THAT(dump, HasSubstr("\tKV_value_object\tuserdata\tuserdata_1_Leftover\n"));
  EXPECT_THAT(dump, HasSubstr("\tKV_value_Left over\tnumber\t1\n"));
  EXPECT_THAT(dump, HasSubstr("\nregistry/KV_value_Left over/\tKV_value_1\tuserdata\t"
                              "userdata_1_Leftover\n"));

  auto another = make<Leftover>();
  EXPECT_THAT(read(HxLeakCheck::dumpThisUniverseWithOptions({{"prefix", "later/"}})),
              HasSubstr("\nlater/registry/KV_value_Left over/\tKV_value_1\tuserdata\t"
                        "userdata_1_Leftover\n\tKV_value_2\tuserdata\t"))
      << "an object keeps its name";
  const std::string short_ = read(HxLeakCheck::dumpThisUniverseWithOptions(
      {{"omit_universe", true}, {"isInitiatingUniverse", true}}));
  EXPECT_EQ(std::ranges::count(short_, '\n'), 2);
  EXPECT_THAT(short_, HasSubstr("\n\telapsedSeconds\tnumber\t"));
  EXPECT_THAT(dumps(), ElementsAre("dump-0001.txt", "dump-0002.txt", "dump-0003.txt"));
}

TEST_F(LeakCheck, dumpsAllThreadsIntoOneFileUntilItIsStopped) {
  RuntimeModules::addTo(device.process().modules());
  HxRequestTestHandler::addTo(device.process().modules());
  auto worker = make<HxWorkerThread>("HxRequestTestHandler");
  EXPECT_EQ(
      outcomeOf(worker->requestP(HxLeakCheck::debug_dumpUniverse(Table{{"omit_universe", true}}))),
      "data, true");
  EXPECT_THAT(dumps(), ElementsAre("dump-0001.txt"));

  HxLeakCheck::begin();
  EXPECT_TRUE(HxLeakCheck::isWalking());
  world.runFor(20);
  HxLeakCheck::begin();
  HxLeakCheck::begin();  // at once again: still one dump every 15 seconds
  world.runFor(20);
  HxLeakCheck::begin();
  EXPECT_FALSE(HxLeakCheck::isWalking());
  world.runFor(60);
  // One file comes from the worker's request. The first run dumps at 0 and 15 seconds and is
  // stopped at 20. The second starts at once, dumps at 20 and 35, and is stopped at 40. That makes
  // 1 + 2 + 2.
  ASSERT_THAT(dumps(), testing::SizeIs(5));
  EXPECT_THAT(device.printed(), testing::Contains("Stopping leak check").Times(2));
  for (const std::string& line : device.printed()) {
    // The first file holds only the short dump that the worker made of itself, so it has no part
    // with the worker's name as prefix.
    if (!line.ends_with(".txt") || line.ends_with("1.txt")) continue;
    EXPECT_THAT(read(line), StartsWith("LUABYTES"));
    EXPECT_THAT(read(line), HasSubstr("\nHxRequestTestHandler/LUABYTES\tlmsize"));
    EXPECT_THAT(read(line), HasSubstr("\tstring\techo\n")) << "what the worker answers";
  }
}

TEST_F(LeakCheck, aFullDiskEndsTheCheck) {
  device.disk().faults.room = 0;
  // The first dump is written inside this call, so its failure reaches the caller, and the check
  // must not count as running afterwards.
  EXPECT_THROW(HxLeakCheck::begin(), Error);
  EXPECT_FALSE(HxLeakCheck::isWalking());
}

TEST_F(LeakCheck, distributionBuildsWriteNoDumps) {
  Process process({.clock = world.clock(), .print = [](std::string_view) {}, .distribution = true});
  Universe shipped(process, "main");
  Universe::Entered inside(shipped);
  EXPECT_THROW(HxLeakCheck::dumpThisUniverseWithOptions(), Error);
}

}  // namespace
}  // namespace talvo
