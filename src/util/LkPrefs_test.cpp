#include "util/LkPrefs.h"

#include "testing/KilledProcess.h"
#include "testing/Simulated.h"
#include "util/LkFileUtils.h"

namespace talvo {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

struct LkPrefsTest : sim::Simulated {
  std::string folder = device.disk().folders().paths.at("zorvaAppData") + "/Preferences";
  std::string file = folder + "/preferences.hxprefs";

  std::string stored() { return LkFileUtils::readFile(file).toText(); }

  /// Runs a function in the app after starting it again.
  template <class F>
  void afterRestart(F run) {
    sim::SimulatedProcess& next = world.startProcess("main");
    {
      Universe::Entered entered(next.main());
      run(next);
    }
    EXPECT_THAT(next.end(), IsEmpty());
  }
  Value valueAfterRestart(std::string_view key) {
    std::string text;
    afterRestart([&](auto&) { text = LkPrefs::get(key).toText(); });
    return text;
  }
};

TEST_F(LkPrefsTest, KeepsScalarsUntilTheyAreRemoved) {
  const std::pair<std::string, Value> cases[] = {{"a", "testValue"}, {"b", ""},     {"c", true},
                                                 {"d", false},       {"e", 42},     {"f", 0},
                                                 {"not.a name", -1}, {"g", 3.14159}};
  for (auto& [key, value] : cases) {
    EXPECT_EQ(LkPrefs::get(key), Value());
    LkPrefs::set(key, value);
    EXPECT_EQ(LkPrefs::get(key), value);
  }
  LkPrefs::set("e", {});
  LkPrefs::set("never set", {});
  LkPrefs::set("taken", "once");
  EXPECT_EQ(LkPrefs::take("taken"), "once");
  EXPECT_EQ(LkPrefs::take("taken"), Value());
  EXPECT_THAT([] { LkPrefs::set("a", Table()); },
              testing::ThrowsMessage<Error>(
                  "prefs values must be scalar types only (boolean, number, string)"));
  EXPECT_THROW(LkPrefs::set("a", Function([] {})), Error);

  afterRestart([&](auto&) {
    for (auto& [key, value] : cases) EXPECT_EQ(LkPrefs::get(key), key == "e" ? Value() : value);
  });
}

TEST_F(LkPrefsTest, BehavioursFollowTheirKeys) {
  LkPrefs::set("foo", 42);
  Behavior foo = LkPrefs::prefB("foo");
  Behavior other = LkPrefs::prefB("foo");
  EXPECT_EQ(foo->valueNow(), Value(42));
  LkPrefs::set("foo", 43);
  EXPECT_EQ(foo->valueNow(), Value(43));
  other->close();
  LkPrefs::set("foo", {});
  EXPECT_EQ(foo->valueNow(), Value());

  device.start(
      "worker",
      [] {
        LkPrefs::set("foo", "from a worker");
        Universe::current().requestEnd();
      },
      nullptr);
  EXPECT_TRUE(world.runUntil([&] { return foo->valueNow() == "from a worker"; }));
}

TEST_F(LkPrefsTest, PutsAsideWhatItCannotRead) {
  LkPrefs::set("user", "ada");
  for (const char* damaged : {"{ user = ", "{ \"ada\", }"}) {
    ASSERT_TRUE(LkFileUtils::replaceFile(file, damaged).isData());
    afterRestart([&](sim::SimulatedProcess& next) {
      EXPECT_EQ(LkPrefs::get("user"), Value());
      EXPECT_THAT(next.printed(), ElementsAre(HasSubstr("Can't read the preferences: "),
                                              HasSubstr("They are kept in " + folder)));
      LkPrefs::set("user", "grace");
    });
    EXPECT_EQ(valueAfterRestart("user"), Value("grace"));
  }
  EXPECT_EQ(LkFileUtils::readFile(folder + "/unreadable preferences.hxprefs").toText(),
            "data, { user = ");
  EXPECT_EQ(LkFileUtils::readFile(folder + "/unreadable preferences-2.hxprefs").toText(),
            "data, { \"ada\", }");
}

TEST_F(LkPrefsTest, ADiskThatRecoversLosesNothing) {
  LkPrefs::set("user", "ada");
  LkPrefs::set("theme", "dark");
  device.disk().faults = {.worksFor = 0};
  LkPrefs::set("size", 7);
  EXPECT_THAT(device.printed(), ElementsAre(HasSubstr("Preferences aren't saved: Can't ")));
  EXPECT_EQ(LkPrefs::get("size"), Value(7));

  afterRestart([&](auto&) {
    EXPECT_EQ(LkPrefs::get("user"), Value());
    LkPrefs::set("theme", "light");
    device.disk().faults = {};
    LkPrefs::set("size", 8);
    EXPECT_EQ(LkPrefs::get("user"), Value("ada"));
  });
  EXPECT_EQ(stored(), "data, {\n\tsize = 8,\n\ttheme = \"light\",\n\tuser = \"ada\",\n}");
}

TEST_F(LkPrefsTest, SavesAndReadsByItselfOnceTheDiskWorks) {
  LkPrefs::set("user", "ada");
  device.disk().faults = {.room = 0};
  // The first change that can't be saved is that of a thread which ends soon.
  device.start(
      "importer",
      [] {
        LkPrefs::set("imported", 7);
        Universe::current().requestEnd();
      },
      nullptr);
  world.runUntilQuiet();
  LkPrefs::set("user", {});
  world.runFor(20);
  EXPECT_THAT(device.printed(), ElementsAre(HasSubstr("Preferences aren't saved: Can't ")));
  device.disk().faults = {};
  world.runFor(20);
  EXPECT_EQ(valueAfterRestart("user"), "nil") << "nobody is signed in again";

  LkPrefs::set("theme", "dark");
  device.disk().faults = {.worksFor = 0};
  afterRestart([&](auto& next) {
    Behavior theme = LkPrefs::prefB("theme");
    world.runFor(20);
    EXPECT_EQ(theme->valueNow(), Value());
    EXPECT_THAT(next.printed(), ElementsAre(HasSubstr("Can't read ")));
    device.disk().faults = {};
    world.runFor(20);
    EXPECT_EQ(theme->valueNow(), "dark");
  });
}

TEST_F(LkPrefsTest, AKilledProcessLeavesTheOldOrTheNewValue) {
  device.process().provide<Files>(std::make_shared<LinuxFiles>(""));
  LkPrefs::set("user", "ada");
  int64_t count = 0;
  for (int i = 0; i < 100; i++) {
    std::vector<int64_t> written = receiveUntilKilled(10, [&](auto& send) {
      for (;;) {
        LkPrefs::set("count", ++count);
        send(count);
      }
    });
    ASSERT_GE(written.size(), 10U);
    count = written.back();
    afterRestart([&](sim::SimulatedProcess& next) {
      EXPECT_THAT(next.printed(), IsEmpty());
      EXPECT_EQ(LkPrefs::get("user"), Value("ada"));
      EXPECT_THAT(LkPrefs::get("count").number(),
                  AllOf(testing::Ge(count), testing::Le(count + 1)));
    });
  }
}

}  // namespace
}  // namespace talvo
