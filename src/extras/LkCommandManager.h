#pragma once

// The commands behind the host's menus and buttons, by name. The host is told which commands can be
// executed now, and executes them. To be told, an app with menus provides its own implementation of
// platform/HxCommandManagerImp.h (Process::provide).
//
//   LkCommandManager::registerCommand(
//       "rotate", [grid = Weak(this)](double degrees) { if (grid) grid.get()->rotate(degrees); },
//       selection->mapB(&isAnythingSelected));
//
// Each thread has its own commands. A command stays registered until the thread ends, even if the
// object that has registered it is destroyed. So its function refers to that object weakly.

#include "reactive/LkReactive.h"

namespace talvo::LkCommandManager {

/// Registers a command, and replaces an earlier one with the same name. The command can be executed
/// while `canExecuteB` is true, or always if that is null.
void registerCommand(std::string_view name, Function function, Behavior<bool> canExecuteB = {});
bool isCommandRegistered(std::string_view name);

/// Whether the command can be executed. If nobody has registered it yet, the returned behaviour is
/// false, and stays so even if the command is registered later.
Behavior<bool> canExecuteCommandB(std::string_view name);
/// Returns whether the command can be executed now. Raises an Error if its behaviour doesn't hold a
/// boolean.
bool canExecuteCommand(std::string_view name);
/// Executes a command, and returns its result. If it can't be executed now, the result is empty.
Values executeCommand(std::string_view name, const Values& arguments = {});

}  // namespace talvo::LkCommandManager
