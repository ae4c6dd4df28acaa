#include "kernel/NyConfiguration.h"

#include "core/LkTableUtils.h"
#include "testing/Simulated.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

struct HostSwitches final : NativeSwitches {
  bool areNativeSwitchesInited() const override { return areInited; }
  Outcome setNativeSwitch(std::string_view name, const Value& value) override {
    if (name == "unknown") return Outcome::error("no such switch");
    set.push_back(std::string(name) + "=" + value.toText());
    return Outcome::data(true);
  }
  bool areInited = false;
  std::vector<std::string> set;
};

class NyConfigurationTest : public sim::Simulated {
 protected:
  std::string pathOf(std::string_view folder, std::string_view name) {
    return LkPathUtils::child(LkPathUtils::getStandardFilePath(folder), name);
  }
  void write(std::string_view folder, std::string_view name, std::string_view text) {
    EXPECT_TRUE(LkFileUtils::mkdir(LkPathUtils::getStandardFilePath(folder)).isData());
    EXPECT_TRUE(LkFileUtils::replaceFile(pathOf(folder, name), text).isData());
  }
  std::string kernelFile() {
    return LkFileUtils::readFile(pathOf("zorvaAppData", "config-kernel.lua"))[0].toText();
  }
  /// Reads the configuration files, and returns a section.
  Table sectionAfterStart(std::string_view name) {
    NyConfiguration::start(switches);
    return NyConfiguration::section(name);
  }
  static void expectEqual(const Table& a, const Table& b) {
    EXPECT_TRUE(LkTableUtils::deepEquals(a, b, 10, true));
  }

  HostSwitches switches;
};

TEST_F(NyConfigurationTest, WithoutFilesEverySectionIsEmpty) {
  EXPECT_TRUE(sectionAfterStart("loggers").empty());
  EXPECT_THAT(device.printed(), IsEmpty());
}

TEST_F(NyConfigurationTest, LaterFilesWin) {
  write("app", "config.lua", "A.x = 1\nA.y = 2\nB.x = 1 B.y = 2\nC = { x = 1 }");
  write("zorvaAppData", "config.lua.txt", "A.y = 3\nB = { z = 4 }\nC[\"a b\"] = { \"one\", 2, }");
  write("zorvaAppData", "config-kernel.lua", "C.x = true");
  expectEqual(sectionAfterStart("A"), {{"x", 1}, {"y", 3}});
  expectEqual(NyConfiguration::section("B"), {{"z", 4}});
  expectEqual(NyConfiguration::section("C"), {{"x", true}, {"a b", Table::list({"one", 2})}});
  EXPECT_THAT(device.printed(), IsEmpty());
}

TEST_F(NyConfigurationTest, ABrokenFileIsNamedWithItsLineAndStopsNothing) {
  struct {
    const char* text;
    Table section;
    const char* warning;  // none when empty
  } cases[] = {
      {"-- all that people write\nA = { -- first\n  [\"k*\"] = \"v\", [3] = -1 / 0, n = {1, 2} -- "
       "last\n}",
       {{"k*", "v"}, {3, -std::numeric_limits<double>::infinity()}, {"n", Table::list({1, 2})}},
       ""},
      {"A.x = \"say \\\"hi\\\"\\\nthere\"", {{"x", "say \"hi\"\nthere"}}, ""},
      {"x = 5\nA.x = 1\nA = 2", {{"x", 1}}, "ignoring non-table top level entry\tx"},
      // A text that can't be parsed has no effect.
      {"A.x = 1\nA.y = 2\nA.z = \n", {}, "\tline 4: a value is missing"},
      {"A.x = 1\nA.y = f()", {}, "\tline 2: a value is missing"},
      {"A.x = 1\nos.remove(\"/\")", {}, "\tline 2: \"=\" expected"},
      {"A.x = 1\nA.y = A.x", {}, "\tline 2: a value is missing"},
      {"A.x = 1\nA = {\n1,\n2 3}", {}, "\tline 4: \",\" expected"},
      // If a statement fails, the earlier ones stay in effect.
      {"A.x = 1\nA.y = 2\nA.b.c = 1\nA.x = 9", {{"x", 1}, {"y", 2}}, "\tline 3: \"b\" is no table"},
      {"A.b = { c = 1 }\nA.b.d = 2", {{"b", Table{{"c", 1}, {"d", 2}}}}, ""},
  };
  for (const auto& [text, section, warning] : cases) {
    SCOPED_TRACE(text);
    device.printed().clear();
    write("app", "config.lua", text);
    Table found = sectionAfterStart("A");
    expectEqual(found, section);
    if (*warning) {
      ASSERT_FALSE(device.printed().empty());
      EXPECT_THAT(device.printed()[0], HasSubstr(warning));
      EXPECT_THAT(device.printed()[0], testing::StartsWith("NyConfiguration\tWARN\t"));
      if (*warning == '\t') {
        EXPECT_THAT(device.printed()[0], HasSubstr("file: \t" + pathOf("app", "config.lua")));
      }
    } else {
      EXPECT_THAT(device.printed(), IsEmpty());
    }
  }
}

TEST_F(NyConfigurationTest, AFileThatTheDiskRefusesStopsNothing) {
  write("app", "config.lua", "A.x = 1");
  write("zorvaAppData", "config.lua", "B.x = 1");
  device.disk().faults = {.worksFor = 0, .failsFor = 1};
  expectEqual(sectionAfterStart("B"), {{"x", 1}});
  EXPECT_TRUE(NyConfiguration::section("A").empty());
  EXPECT_THAT(device.printed(), IsEmpty());
}

TEST_F(NyConfigurationTest, AnEndlesslyNestedFileStopsNothing) {
  std::string deep;
  for (int i = 0; i < 100000; i++) deep += "{";
  write("app", "config.lua", "A.x = 1\nB.x = " + deep);
  write("app", "config.lua.txt", "C.x = " + deep.substr(0, 150) + std::string(150, '}'));
  write("zorvaAppData", "config.lua", "D.x = 1");
  expectEqual(sectionAfterStart("D"), {{"x", 1}});
  EXPECT_TRUE(NyConfiguration::section("C").empty());
  EXPECT_THAT(device.printed(), ElementsAre(HasSubstr("line 2: tables are nested too deep"),
                                            HasSubstr("Could not use section: \tC")));
}

TEST_F(NyConfigurationTest, SetsNativeSwitchesThatHaveNoValuesYet) {
  write("app", "config.lua", "nativeSwitches = { fast = true, size = 3, unknown = 1 }");
  NyConfiguration::start(switches);
  EXPECT_THAT(switches.set, ElementsAre("fast=true", "size=3"));
  EXPECT_THAT(device.printed(), ElementsAre("no such switch"));

  switches.set.clear();
  switches.areInited = true;
  NyConfiguration::start(switches);
  EXPECT_THAT(switches.set, IsEmpty());
}

TEST_F(NyConfigurationTest, UpdateRewritesItsFileForTheNextStart) {
  auto breakOnThrow = [](Configuration& configuration) {
    configuration.set("ObDebugger", "breakOnThrow", true);
  };
  NyConfiguration::start(switches);
  EXPECT_TRUE(NyConfiguration::update(breakOnThrow).isData());
  EXPECT_EQ(kernelFile(),
            "-- This file will be re-written by ObKernel, do not edit.\n"
            "ObDebugger.breakOnThrow = true\n");
  EXPECT_TRUE(NyConfiguration::section("ObDebugger").empty());
  expectEqual(sectionAfterStart("ObDebugger"), {{"breakOnThrow", true}});

  // Everything else in the file stays, except what has no form in it.
  write("zorvaAppData", "config-kernel.lua",
        "loggers.a = \"x\"\nObDebugger.ostrelUrl = \"a \\\"b\\\"\\\nc\"\nA.third = "
        "0.333333333333333333\n"
        "A.big = 1e15\nA.end = -1 / 0\nA.nested = {}\nA[\"a b\"] = 1\n");
  EXPECT_TRUE(NyConfiguration::update(breakOnThrow).isData());
  EXPECT_EQ(kernelFile(),
            "-- This file will be re-written by ObKernel, do not edit.\n"
            "A.big = 1e+15\nA.end = -1 / 0\nA.third = 0.33333333333333\n"
            "ObDebugger.breakOnThrow = true\nObDebugger.ostrelUrl = \"a \\\"b\\\"\\\nc\"\n"
            "loggers.a = \"x\"\n");
  EXPECT_THAT(device.printed(),
              ElementsAre(HasSubstr("key a b in section A must be a valid identifier"),
                          HasSubstr("unsupported value type table")));
  expectEqual(sectionAfterStart("ObDebugger"),
              {{"breakOnThrow", true}, {"ostrelUrl", "a \"b\"\nc"}});
}

TEST_F(NyConfigurationTest, AnInterruptedUpdateLeavesTheOldFile) {
  write("zorvaAppData", "config-kernel.lua", "A.x = 1\n");
  auto change = [](Configuration& configuration) { configuration.set("A", "x", 2); };
  EXPECT_THROW(
      (void)NyConfiguration::update([](Configuration&) { throw Error("changed my mind"); }), Error);
  EXPECT_EQ(kernelFile(), "A.x = 1\n");

  // The disk fails at each step in turn, once or for good, and the power goes.
  for (uint64_t failures : {uint64_t{1}, sim::Disk::kEndless}) {
    write("zorvaAppData", "config-kernel.lua", "A.x = 1\n");
    uint64_t steps = 0;
    for (bool wasDone = false; !wasDone; steps++) {
      device.disk().faults = {.worksFor = steps, .failsFor = failures};
      Outcome outcome = NyConfiguration::update(change);
      wasDone = device.disk().faults.worksFor > 0;
      device.disk().faults = {};
      device.disk().losePower();
      auto isNew = testing::EndsWith("\nA.x = 2\n");
      if (outcome.isData()) {
        ASSERT_THAT(kernelFile(), isNew);
      } else {
        ASSERT_THAT(kernelFile(), testing::AnyOf("A.x = 1\n", isNew));
      }
    }
    EXPECT_GT(steps, 4);
    EXPECT_THAT(kernelFile(), testing::EndsWith("\nA.x = 2\n"));
  }
}

}  // namespace
}  // namespace talvo
