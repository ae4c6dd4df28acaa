#include "core/LkLogging.h"

#include "core/Call.h"
#include "core/Error.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

using LkLoggingTest = sim::Simulated;

TEST_F(LkLoggingTest, PrintsFromItsLevelOn) {
  Log& log = LkLogging::log("debug");
  log.debug("detail");
  log.info("information");
  log.warn("warning");
  log.setLevel(LkLogging::ERROR).warn("more warning");
  log.error("OH NO!");
  EXPECT_THAT(device.printed(),
              ElementsAre("> LkLog debug: WARN warning", "> LkLog debug: ERROR OH NO!"));

  device.printed().clear();
  log.setLevel("INFO");
  LkLogging::log("debug").info("now");
  LkLogging::log("other").info("silent");
  EXPECT_THAT(device.printed(), ElementsAre("> LkLog debug: INFO now"));
  EXPECT_THROW(log.setLevel("info"), Error);
}

TEST_F(LkLoggingTest, ShowsValues) {
  std::vector<std::string> messages;
  Log& log = LkLogging::makeLog("mylog", [&](const Log&, Log::Level, std::string_view message) {
    messages.emplace_back(message);
  });
  log.warn("more than %d cups of %s a day, pi = %.5f", 2, "cof\"fee", 3.14159265);
  log.warn("%s %s %s %s", 0.5, true, Value(), Table{{"a", Table::list({1})}});
  log.warn("no format: % nor %s");
  log.warn(Table::list({"x"}));
  log.warn(Table{{"f", Function([] {})}});
  log.fatal(42);
  log.warn("in %s", ":thread:");
  EXPECT_THAT(messages,
              ElementsAre("more than 2 cups of \"cof\\\"fee\" a day, pi = 3.14159",
                          "0.5 true nil {\n\ta = {\n\t\t1,\n\t},\n}", "no format: % nor %s",
                          "{\n\t\"x\",\n}", "table", "42", "in main"));
  messages.clear();
  log.warn("lost%s", ":traceback:");
  EXPECT_THAT(messages, ElementsAre(AllOf(StartsWith("lost\nstack traceback:\n"),
                                          HasSubstr("\tLkLogging_test.cpp:"))));
  EXPECT_THROW(log.warn("%d", "2"), Error);
  log.info("%d", "2");
}

TEST_F(LkLoggingTest, LogsAreRenewedInPlace) {
  int calls = 0;
  Log& log = LkLogging::makeLog("a", [&](const Log& from, Log::Level level, std::string_view) {
    EXPECT_EQ(from.name(), "a");
    EXPECT_EQ(level, LkLogging::INFO);
    ++calls;
    LkLogging::makeDefaultLog("a");  // destroys the appender that is running
  });
  log.setLevel(LkLogging::DEBUG).info("x");
  log.info("below the level again");
  EXPECT_EQ(calls, 1);
  EXPECT_THAT(device.printed(), IsEmpty());

  log.setLevel(LkLogging::DEBUG);
  LkLogging::removeAllLogs();
  EXPECT_EQ(&LkLogging::log("a"), &log);
  EXPECT_EQ(log.level(), LkLogging::WARN);
}

}  // namespace
}  // namespace talvo
