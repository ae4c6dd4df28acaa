#include "extras/LkCommandManager.h"

#include "platform/HxCommandManagerImp.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using namespace LkCommandManager;
using testing::ElementsAre;
using testing::HasSubstr;

/// Records what a host's menus would show.
struct Menus final : HxCommandManagerImp {
  std::vector<std::string> updates;
  void updateCommandState(std::string_view name, bool enabled) override {
    updates.push_back(std::string(name) + (enabled ? " on" : " off"));
  }
};

struct LkCommandManagerTest : sim::Simulated {
  std::shared_ptr<Menus> menus = std::make_shared<Menus>();
  LkCommandManagerTest() { device.process().provide<HxCommandManagerImp>(menus); }
};

TEST_F(LkCommandManagerTest, RunsCommandsThatCanBeRun) {
  registerCommand("add", [](double a, double b) { return a + b; });
  registerCommand(
      "print", [] { return "printed"; }, Variable<bool>(false));
  EXPECT_THAT(menus->updates, ElementsAre("add on", "print off"));
  EXPECT_TRUE(isCommandRegistered("print"));
  EXPECT_FALSE(isCommandRegistered("burn"));

  EXPECT_EQ(executeCommand("add", {2, 3})[0].number(), 5);
  EXPECT_TRUE(executeCommand("print").empty());
  EXPECT_TRUE(executeCommand("burn").empty());
  EXPECT_FALSE(canExecuteCommandB("burn")->valueNow().isTrue());
  EXPECT_THAT(
      device.printed(),
      ElementsAre(
          HasSubstr("LkCommandManager: attempted to execute disabled command: \"print\""),
          HasSubstr("LkCommandManager: executeCommand called for unregistered command: \"burn\""),
          HasSubstr("LkCommandManager: canExecuteCommandB for unregistered command: \"burn\"")));
}

TEST_F(LkCommandManagerTest, TellsTheHostWhatCanBeRun) {
  Variable<bool> hasSelection(false);
  registerCommand(
      "delete", [] {}, hasSelection);
  hasSelection->set(true);
  hasSelection->set(false);
  hasSelection->setError("lost");
  EXPECT_THAT(menus->updates, ElementsAre("delete off", "delete on", "delete off"));
  EXPECT_THAT([] { executeCommand("delete"); },
              testing::ThrowsMessage<Error>(testing::EndsWith(" for command: delete")));

  // The earlier command's behaviour has no effect any more.
  registerCommand(
      "delete", [] {}, Variable<bool>(true));
  hasSelection->set(false);
  EXPECT_THAT(menus->updates, ElementsAre("delete off", "delete on", "delete off", "delete on"));

  hasSelection->close();
  EXPECT_THROW(registerCommand(
                   "delete", [] {}, hasSelection),
               Error);
  EXPECT_TRUE(canExecuteCommand("delete"));
}

}  // namespace
}  // namespace talvo
