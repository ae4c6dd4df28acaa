#pragma once

// The functions with which scripts match patterns: string.find, gmatch, gfind, gsub and match. They
// return the same as Lua's own. But a script can be stopped during a match, which might otherwise
// never end, and no pattern can overflow the thread's stack.

struct lua_State;

namespace talvo::ScriptPatterns {

/// Adds these functions to the table on top of Lua's stack.
void open(lua_State* lua);

}  // namespace talvo::ScriptPatterns
