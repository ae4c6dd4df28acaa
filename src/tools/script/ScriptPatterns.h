#pragma once

// The functions of scripts that match patterns: string.find, gmatch, gsub and match. They give what
// the engine's own give, but a script can be stopped while they are at work, which may take for
// ever; and a pattern can't end the thread's stack.

struct lua_State;

namespace talvo::ScriptPatterns {

/// Puts them into the table on top of the engine's stack.
void open(lua_State* lua);

}  // namespace talvo::ScriptPatterns
