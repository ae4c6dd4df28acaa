/*
 * Derives the record of a photo grid from a collection info. Both public functions build it with
 * `listOf`, but `assetListModelB` also keeps the record it returned last, and hands it out again
 * while the layout stays the same.
 */
#include "models/AssetList.h"

#include "util/HxDigest.h"

namespace talvo {

namespace {

// Compares the lists pair by pair, so another order counts as different. An absent list only
// matches another absent one, not an empty one.
bool haveSameLayout(const Value& a, const Value& b) {
  if (!a.isTable() || !b.isTable()) return a.isAbsent() && b.isAbsent();
  if (a.table().length() != b.table().length()) return false;
  auto other = b.table().items().begin();
  for (const Value& photo : a.table().items()) {
    const Value& now = *other++;
    if (photo == now) continue;
    const Table before = photo.table(), after = now.table();
    if (before["id"] != after["id"] || before["aspectRatio"] != after["aspectRatio"]) return false;
  }
  return true;
}

/// Returns the photos of a collection info; absent until they are known.
Value photosIn(const Table& info) {
  return info["photosUnknown"].isTrue() ? Value() : info["photos"];
}

Table listOf(const Value& photos) {
  if (!photos.isTable()) return {};
  // Only the ids enter the hash, so a new aspect ratio changes the record but not `listHash`.
  HxDigest ids("MD5");
  for (const Value& photo : photos.table().items()) ids.update(photo.table()["id"].text());
  return {{"photos", photos},
          {"listHash", photos.table().empty() ? Value() : Value(ids.digest().hex)}};
}

}  // namespace

Behavior<Table> AssetList::assetListModelB(const Behavior<Table>& collectionInfo) {
  return collectionInfo->closingMapB([shown = Table()](const Table& info) mutable {
    const Value photos = photosIn(info);
    // Returning the same table again doesn't count as a change.
    if (!haveSameLayout(shown["photos"], photos)) shown = listOf(photos);
    return shown;
  });
}

Behavior<Table> AssetList::everyChangeB(const Behavior<Table>& collectionInfo) {
  return collectionInfo->closingMapB([](const Table& info) { return listOf(photosIn(info)); });
}

}  // namespace talvo
