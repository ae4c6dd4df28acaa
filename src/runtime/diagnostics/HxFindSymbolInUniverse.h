#pragma once

// For developers: finds where a value is held. It searches all tables of a thread, breadth first,
// from the roots that modules have registered:
//
//   HxFindSymbolInUniverse::addRoot("openAlbums", [] { return state().openAlbums; });
//   findContainers(album);  // {"_G/KV_value_openAlbums/", "KV_value_3"}
//
// In the results, a key of a table is named "KV_key", and the value under it "KV_value_" followed
// by the key. The path leads from the root to the table. Objects and functions are found, but their
// contents aren't searched. (Leak dumps list the live objects by class, see HxLeakCheck.h.)

#include <functional>
#include <string>
#include <vector>

#include "core/Value.h"

namespace talvo::HxFindSymbolInUniverse {

/// Adds a root to all searches on this thread, until the thread ends. Its contents may be written
/// to a developer's disk, so it must not contain secrets.
void addRoot(std::string name, std::function<Value()> root);

/// Called for each key and each value of a table. If it returns true, the search ends after this
/// table.
using Report =
    std::function<bool(const std::string& path, const std::string& label, const Value& value)>;
/// Reports everything that can be reached from the roots. A table that is held in several places is
/// reported in each of them, but its contents only once.
void iterateUniverse(const Report& report);

struct Place {
  std::string path;
  std::string name;
  bool operator==(const Place&) const = default;
};
/// Returns all places where the object is held.
std::vector<Place> findContainers(const Value& object);

/// Returns, as text, where the object is held in the container and in the tables directly inside
/// it. The result is absent if it isn't there, and false if `object` is a plain value.
Value findObjectInContainer(const Value& object, const Value& container);

}  // namespace talvo::HxFindSymbolInUniverse
