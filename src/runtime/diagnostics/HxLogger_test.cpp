/*
 * Checks loggers by what reaches the simulated console, the log files or a function. Tests that
 * need a configuration write it to the disk and load it before they ask for a logger, because the
 * registry reads its section only once, when it is created. Printed lines are taken away when they
 * are compared, so each check sees just what came after the one before.
 */
#include "runtime/diagnostics/HxLogger.h"

#include "kernel/NyConfiguration.h"
#include "runtime/diagnostics/HxFileLogger.h"
#include "testing/Simulated.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;
using Level = HxLogger::Level;

// Lets the configuration start without a platform: the switches count as set, and every new value
// is accepted.
struct NoSwitches final : NativeSwitches {
  bool areNativeSwitchesInited() const override { return true; }
  Outcome setNativeSwitch(std::string_view, const Value&) override { return Outcome::data(); }
};

class HxLoggerTest : public sim::Simulated {
 protected:
  void start(std::string_view configuration) {
    std::string folder = LkPathUtils::getStandardFilePath("zorvaAppData");
    EXPECT_TRUE(
        LkFileUtils::replaceFile(LkPathUtils::child(folder, "config.lua"), configuration).isData());
    NoSwitches switches;
    NyConfiguration::start(switches);
  }
  static void logAtEveryLevel(HxLogger& logger) {
    logger.trace("a");
    logger.debug("b", 1, Table::list({true}));
    logger.info("c");
    logger.warn("d");
    logger.error("e", Value(), "f");
    logger.fatal("g");
  }
  /// Returns the most detailed level that is on, or "none".
  static std::string lastLevel(std::string_view name) {
    constexpr const char* kNames[] = {"none", "fatal", "error", "warn", "info", "debug", "trace"};
    Ref<HxLogger> logger = HxLogger::get(name);
    // The levels that are on form a row that begins with fatal, so their number is also the place
    // of the last one. With "warn", the levels fatal, error and warn make 3, and kNames[3] is
    // "warn".
    int count = 0;
    for (int level = 0; level < 6; level++) count += logger->isOn(static_cast<Level>(level));
    return kNames[count];
  }
  std::vector<std::string> takePrinted() { return std::exchange(device.printed(), {}); }
};

TEST_F(HxLoggerTest, SaysNothingUnlessConfigured) {
  logAtEveryLevel(*HxLogger::get("HxSyncAgent"));
  EXPECT_THAT(takePrinted(), IsEmpty());
}

TEST_F(HxLoggerTest, TheConfigurationSwitchesLevelsOn) {
  start("loggers = { [\"HxSync*\"] = \"debug\" }");
  logAtEveryLevel(*HxLogger::get("HxSyncAgent"));
  EXPECT_THAT(takePrinted(),
              ElementsAre("HxSyncAgent\tDEBUG\tb \t 1 \t {\n\ttrue,\n}", "HxSyncAgent\tINFO\tc",
                          "HxSyncAgent\tWARN\td", "HxSyncAgent\tERROR\te \t nil \t f",
                          "HxSyncAgent\tFATAL\tg"));
  // Nothing in the section matches this name, so the "*" that the registry adds takes effect. It
  // is "info" because the simulated process is a debug one.
  EXPECT_EQ(lastLevel("ZuCatalog"), "info");
}

TEST_F(HxLoggerTest, TheLongestPatternThatMatchesCounts) {
  start(
      "loggers = { [\"Hx*\"] = \"warn\", [\"HxZu*\"] = { logLevel = \"trace\" },\n"
      "  [\"Hx.Sync\"] = \"debug\", [\"Lk??Q\"] = \"fatal\", [\"*\"] = \"error\",\n"
      "  bad = \"loud\", worse = { logLevel = \"info\", warn = \"shout\" } }");
  // A star needs at least one character, so "HxZu" falls back to "Hx*", and "Hx" to "*". The dot
  // is no wildcard, which keeps "HxXSyncAgent" away from "Hx.Sync". The two question marks take
  // nothing in "MyLkQueue" and two characters in "LkabQ", but can't cover the three in "LkabcQ".
  const std::pair<const char*, const char*> levels[] = {
      {"HxZuCatalog", "trace"},  {"HxZu", "warn"},         {"HxImport", "warn"},
      {"Hx.SyncAgent", "debug"}, {"HxXSyncAgent", "warn"}, {"Hx", "error"},
      {"(default)", "error"},    {"MyLkQueue", "fatal"},   {"LkabQ", "fatal"},
      {"LkabcQ", "error"}};
  for (const auto& [name, level] : levels) EXPECT_EQ(lastLevel(name), level) << name;
  EXPECT_THAT(takePrinted(), ElementsAre("Invalid log configuration for bad",
                                         "Invalid log action shout defined for worse"));
}

TEST_F(HxLoggerTest, EachActionTakesTheLineItsWay) {
  Ref<HxLogger> logger = HxLogger::get("test");
  logger->enable("print");
  logger->warn("message");
  EXPECT_THAT(takePrinted(), ElementsAre("test\tWARN\tmessage"));

  logger->enable("traceback");
  logger->warn("message");
  EXPECT_THAT(takePrinted(), ElementsAre(StartsWith("test\tWARN\tmessage\nstack traceback:\n")));
  logger->enable("traceback_once");
  // The same call has the same stack each time, so only the first of the three lines, the one with
  // 0, is printed.
  for (int i = 0; i < 3; i++) logger->warn(i);
  EXPECT_THAT(takePrinted(), ElementsAre(StartsWith("test\tWARN\t0\nstack traceback:\n")));

  std::vector<std::string> lines;
  // The table names only info, so the other five levels are off. The Error must not reach
  // logAtEveryLevel, which still has levels to log.
  logger->enable(Table{{"info", Function([&](std::string_view line) {
                          lines.emplace_back(line);
                          throw Error("which harms nobody");
                        })}});
  logAtEveryLevel(*logger);
  EXPECT_THAT(lines, ElementsAre("test\tINFO\tc"));

  logger->saveConfiguration();
  logger->disable();
  logAtEveryLevel(*logger);
  logger->restoreConfiguration();
  EXPECT_TRUE(logger->isOn(Level::info));
  EXPECT_THROW(logger->restoreConfiguration(), Error);
  EXPECT_THROW(logger->enable("shout"), Error);
  EXPECT_THROW(logger->enable(Table{{"info", 1}}), Error);
  // The failed calls above have left the actions as they were.
  EXPECT_TRUE(logger->isOn(Level::info));
}

TEST_F(HxLoggerTest, WritesFilesInTheLogFolderOnly) {
  std::string folder = LkPathUtils::child(LkPathUtils::getStandardFilePath("caches"), "Logs") + "/";
  // Some of these names would lead out of the folder, and others are awkward as file names. Each
  // needs a file of its own: in a shared one, the expected text would stand more than once.
  for (const char* name : {"HxSyncAgent", "../../../etc/passwd", "..", "", "a/b\\c:d\ne"}) {
    Ref<HxLogger> logger = HxLogger::get(name);
    logger->enable("logfile");
    logAtEveryLevel(*logger);
    std::string path = HxFileLogger::pathOf(name);
    ASSERT_TRUE(path.starts_with(folder)) << path;
    EXPECT_EQ(path.find('/', folder.size()), path.npos) << path;
    EXPECT_EQ(LkFileUtils::readFile(path)[0],
              "TRACE\ta\nDEBUG\tb \t 1 \t {\n\ttrue,\n}\nINFO\tc\nWARN\td\nERROR\te \t nil \t f\n"
              "FATAL\tg\n");
  }
  // Common file systems don't take a name this long. So it can't be said whether the file exists,
  // and the write below must return without an Error.
  EXPECT_TRUE(LkFileUtils::exists(HxFileLogger::pathOf(std::string(10000, '*'))) == std::nullopt);
  HxFileLogger::writeLine(std::string(10000, '*'), "a long name");
}

TEST_F(HxLoggerTest, FormatsOnlyWhatIsLogged) {
  Ref<HxLogger> logger = HxLogger::get("test");
  logger->configure("debug");
  logger->debugf("%d photos in %s", 3, "Norway");
  logger->debugf("%d photos", "three");
  // Trace is off, so the value that doesn't fit is never formatted, and only two lines are
  // printed.
  logger->tracef("%d photos", "three");
  EXPECT_THAT(takePrinted(), ElementsAre("test\tDEBUG\t3 photos in Norway",
                                         AllOf(StartsWith("Text formatting failed: "),
                                               HasSubstr("%d photos three"))));
  Function debug = logger->quick(Level::debug), trace = logger->quick(Level::trace);
  debug(1, 2);
  trace(1, 2);
  logger->quickf(Level::debug)("%s!", "x");
  EXPECT_THAT(takePrinted(), ElementsAre("test\tDEBUG\t1 \t 2", "test\tDEBUG\tx!"));

  Function method([](Value, int a, int b) { return a + b; });
  EXPECT_EQ(logger->wrapMethodWithTrace("add", method), method);
  logger->configure("trace");
  Table methods = logger->wrapMethodsWithTrace({{"add", method}});
  EXPECT_EQ(methods["add"].function()("self", 1, 2)[0], 3);
  EXPECT_THAT(takePrinted(), ElementsAre("test\tTRACE\tadd \t 1 \t 2"));
}

TEST_F(HxLoggerTest, ForgetsLoggersThatNobodyHolds) {
  HxLogger::get("test")->enable("print");
  // The logger enabled above is gone at the end of its statement, since nobody held it. This is a
  // new one, without its settings.
  EXPECT_FALSE(HxLogger::get("test")->isOn(Level::fatal));
  Ref<HxLogger> held = HxLogger::get("test");
  EXPECT_EQ(HxLogger::get("test"), held);
  EXPECT_EQ(held->toText(), "HxLogger( \"test\" )");
  HxLogger::reportMemoryUsage();
  EXPECT_THAT(takePrinted(), ElementsAre("HxLogger: 1 active loggers"));
}

}  // namespace
}  // namespace talvo
