#pragma once

// The app's small lasting settings: booleans, numbers and texts by key, shared by all threads.
//
//   LkPrefs::set("DownloadOriginals", true);
//   LkPrefs::prefB("DownloadOriginals")->onDataB([](bool download) { ... });

#include "reactive/LkReactive.h"

namespace talvo::LkPrefs {

/// Absent for a key that isn't set.
Value get(std::string_view key);
/// An absent value removes the key. Every thread reads the new value from now on. Raises an Error
/// for a table, a function or an object.
void set(std::string_view key, const Value& value);
/// Follows the key: a change on this thread at once, one on another thread soon.
Behavior<Value> prefB(std::string_view key);

}  // namespace talvo::LkPrefs
