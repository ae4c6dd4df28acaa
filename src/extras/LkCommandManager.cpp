/*
 * Keeps a table of commands by name for the current thread, each with its function and a behaviour
 * that says whether it may run. Registering also subscribes to that behaviour, so that the host
 * hears of its changes. Executing looks up the command, asks the behaviour for its present value,
 * and calls the function if that is true.
 */
#include "extras/LkCommandManager.h"

#include "core/LkLogging.h"
#include "platform/HxCommandManagerImp.h"

namespace talvo {

namespace {

struct Command {
  Function function;
  Behavior<bool> canExecute;
  // The subscription that informs the host. It is stored so that it can be closed when the command
  // is replaced.
  Behavior<bool> hostUpdate;
};

struct Commands final : ModuleState {
  static Commands& current() { return Universe::current().state<Commands>(); }
  void releaseObjects() override { byName.clear(); }

  // The pointer leads into the map, so it sees a replacement made under the same name.
  const Command* find(std::string_view name) const {
    auto found = byName.find(name);
    return found == byName.end() ? nullptr : &found->second;
  }

  std::map<std::string, Command, std::less<>> byName;
  Log& log = LkLogging::log("LkCommandManager");
};

}  // namespace

namespace LkCommandManager {

void registerCommand(std::string_view name, Function function, Behavior<bool> canExecuteB) {
  // Checked before anything is changed, so an earlier registration survives the Error.
  if (canExecuteB && canExecuteB.get()->hasBeenOrWillBeClosed())
    throw Error("Didn't get a behavior for optCanExecuteB for command: " + std::string(name));
  if (!canExecuteB) canExecuteB = LkReactive::constantB(true);
  Commands& commands = Commands::current();
  if (const Command* replaced = commands.find(name)) {
    commands.log.info("LkCommandManager: overwriting registration for command: %s", name);
    // Otherwise the old behaviour would go on reporting to the host under this name, mixed with
    // the new one.
    replaced->hostUpdate->close();
  }
  commands.log.debug("LkCommandManager: Registering command: %s", name);

  auto& host = Universe::current().process().platform<HxCommandManagerImp>();
  // The name is copied because the callback outlives the caller's view. `isTrue()` gives the host
  // a plain bool even if the value isn't a boolean, a case in which `canExecuteCommand` raises an
  // Error.
  const Behavior<bool> hostUpdate =
      canExecuteB->relayB()->onDataB([&host, name = std::string(name)](Value canExecute) {
        host.updateCommandState(name, canExecute.isTrue());
      });
  commands.byName.insert_or_assign(std::string(name),
                                   Command{std::move(function), canExecuteB, hostUpdate});
}

bool isCommandRegistered(std::string_view name) { return Commands::current().find(name); }

Behavior<bool> canExecuteCommandB(std::string_view name) {
  Commands& commands = Commands::current();
  if (const Command* command = commands.find(name)) return command->canExecute->relayB();
  commands.log.error("LkCommandManager: canExecuteCommandB for unregistered command: %s", name);
  return LkReactive::constantB(false);
}

bool canExecuteCommand(std::string_view name) {
  // For an unregistered name this logs an error and gives false, so no Error is raised.
  Value canExecute = canExecuteCommandB(name)->valueNow();
  if (!canExecute.isBoolean())
    throw Error("canExecuteCommandB() got: " + canExecute.toText() +
                " for command: " + std::string(name));
  Commands::current().log.debug("LkCommandManager: command %s, can execute: %s", name, canExecute);
  return canExecute.boolean();
}

Values executeCommand(std::string_view name, const Values& arguments) {
  Commands& commands = Commands::current();
  commands.log.debug("LkCommandManager: Executing command: %s", name);
  // Looked up before the check below, so that an unknown command is logged as unregistered and not
  // also as disabled.
  const Command* command = commands.find(name);
  if (!command) {
    commands.log.error("LkCommandManager: executeCommand called for unregistered command: %s",
                       name);
    return {};
  }
  // An Error about a value that isn't a boolean passes through to the caller; a plain false ends
  // in an empty result.
  if (!canExecuteCommand(name)) {
    commands.log.error("LkCommandManager: attempted to execute disabled command: %s", name);
    return {};
  }
  return command->function(Args(arguments));
}

}  // namespace LkCommandManager

}  // namespace talvo
