#pragma once

// Where is this value held? A developer's walk over the tables of a thread, breadth first, from the
// roots that modules have registered:
//
//   HxFindSymbolInUniverse::addRoot("openAlbums", [] { return state().openAlbums; });
//   findContainers(album);  // {"_G/KV_value_openAlbums/", "KV_value_3"}
//
// A table's entries show as "KV_key" and "KV_value_" with the key behind it; the path is that of
// the table, all the way from its root. Objects and functions are found but not looked into (leak
// dumps list the live ones by class, see HxLeakCheck.h).

#include <functional>
#include <string>
#include <vector>

#include "core/Value.h"

namespace talvo::HxFindSymbolInUniverse {

/// Shows a value to every walk on this thread, for as long as the thread lives. What it holds may
/// be written to a developer's disk: no secrets.
void addRoot(std::string name, std::function<Value()> root);

/// Called for each key and each value of a table. True ends the walk after this table.
using Report =
    std::function<bool(const std::string& path, const std::string& label, const Value& value)>;
/// A table that is held in several places is walked once, and reported in each.
void iterateUniverse(const Report& report);

struct Place {
  std::string path;
  std::string name;
  bool operator==(const Place&) const = default;
};
std::vector<Place> findContainers(const Value& object);

/// The places in the container and in the tables right inside it, as a text; absent when there are
/// none, false for a plain value.
Value findObjectInContainer(const Value& object, const Value& container);

}  // namespace talvo::HxFindSymbolInUniverse
