#pragma once

// The commands behind the host's menus and buttons, by name. The host is told which commands can be
// executed now (see platform/HxCommandManagerImp.h), and executes them.
//
//   LkCommandManager::registerCommand("rotate", [this](double degrees) { rotate(degrees); },
//                                     selection->mapB(&isAnythingSelected));
//
// Each thread has its own commands.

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
