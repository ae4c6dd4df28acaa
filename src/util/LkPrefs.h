#pragma once

// The app's preferences: booleans, numbers and texts that are stored permanently, and shared by all
// threads.
//
//   LkPrefs::set("DownloadOriginals", true);
//   LkPrefs::prefB("DownloadOriginals")->onDataB([](bool download) { ... });

#include "reactive/LkReactive.h"

namespace talvo::LkPrefs {

/// Returns the value of a key; an absent value if it isn't set.
Value get(std::string_view key);
/// Sets a key, or removes it if the value is absent. All threads see the new value immediately.
/// Raises an Error for a table, a function or an object.
void set(std::string_view key, const Value& value);
/// Removes a key and returns its value. If several threads do this, only one of them gets it.
Value take(std::string_view key);
/// Returns a behaviour that holds the value of a key. It changes immediately if this thread sets
/// the key, and shortly after another thread sets it.
Behavior<Value> prefB(std::string_view key);

}  // namespace talvo::LkPrefs
