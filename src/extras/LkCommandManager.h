#pragma once

// The commands behind the host's menus and buttons, by name. The host learns which of them can be
// run now (see platform/HxCommandManagerImp.h) and runs them.
//
//   LkCommandManager::registerCommand("rotate", [this](double degrees) { rotate(degrees); },
//                                     selection->mapB(&isAnythingSelected));
//
// Each thread has its own.

#include "reactive/LkReactive.h"

namespace talvo::LkCommandManager {

/// Takes the place of an earlier command of the name. Without a behaviour it can always be run.
void registerCommand(std::string_view name, Function function, Behavior<bool> canExecuteB = {});
bool isCommandRegistered(std::string_view name);

/// False for a command that nobody has registered.
Behavior<bool> canExecuteCommandB(std::string_view name);
/// Raises an Error when the command's behaviour holds anything but true or false.
bool canExecuteCommand(std::string_view name);
/// What the command gives; nothing when it can't be run now.
Values executeCommand(std::string_view name, const Values& arguments = {});

}  // namespace talvo::LkCommandManager
