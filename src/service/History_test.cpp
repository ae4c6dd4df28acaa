/*
 * Sends random requests to the service and applies each to a simple model, which also predicts the
 * status. Between requests, a device sometimes reads a page of the feed, and `start` is sometimes
 * called again. Service, model and device each boil down to a map from ids to one-line texts, so
 * that they can be compared directly. These lines are built in two places, `lineOf` and
 * `Model::lines`, which must order fields and ids alike.
 */
#include <set>

#include "service/ServiceFixture.h"

namespace talvo::cloud {
namespace {

/// Returns a document as one line of text, such as "album 3" or "comment 2 on 7".
std::string lineOf(const Table& entry) {
  // std::stoi stops at the first letter, so this suits only ids made of decimal digits; leading
  // zeros vanish.
  auto idIn = [&](const char* field) {
    const Value& other = entry[field];
    return other.isTable() && other.table()["_id"].isText()
               ? " " + std::to_string(std::stoi(other.table()["_id"].toText()))
               : "";
  };
  std::string line = entry["type"].toText();
  const Table& fields = entry["payload"].isTable() ? entry["payload"].table() : entry;
  for (const char* name : {"a", "b", "body"})
    if (!fields[name].isAbsent()) line += " " + std::string(name) + fields[name].toText();
  return line + idIn("album") + idIn("asset") + idIn("space");
}

using Lines = std::map<std::string, std::string>;

/// What the service should hold, kept in the simplest way.
struct Model {
  struct Thing {
    std::string type;
    std::map<std::string, std::string> fields = {};
    std::string container = {};
    std::string item = {};
  };
  std::map<std::string, Thing> things;
  std::set<std::string> deleted;

  bool has(const std::string& id, const std::string& type) const {
    auto found = things.find(id);
    return found != things.end() && found->second.type == type;
  }
  bool isKnown(const std::string& id) const { return things.contains(id) || deleted.contains(id); }
  const Thing* joining(const std::string& type, const std::string& container,
                       const std::string& item) const {
    for (auto& [id, thing] : things)
      if (thing.type == type && thing.item == item &&
          (container.empty() || thing.container == container))
        return &thing;
    return nullptr;
  }
  // Whatever joins the removed thing goes too, but of these only comments are recorded as deleted:
  // the ids of the memberships are free again, and `isKnown` returns false for them. Comments go
  // with their asset, but outlast their container.
  void remove(const std::string& id) {
    things.erase(id);
    deleted.insert(id);
    for (auto i = things.begin(); i != things.end();) {
      auto& [other, thing] = *i;
      bool goes = thing.item == id || (thing.container == id && thing.type != "comment");
      if (goes && thing.type == "comment") deleted.insert(other);
      i = goes ? things.erase(i) : std::next(i);
    }
  }
  Lines lines() const {
    Lines lines;
    for (auto& [id, thing] : things) {
      std::string line = thing.type;
      for (auto& [name, value] : thing.fields) line += " " + name + value;
      auto number = [](const std::string& other) {
        return other.empty() ? "" : " " + std::to_string(std::stoi(other));
      };
      // Keeps the order of `lineOf`, which is album, asset, space: an album comes before its asset
      // but a space after it, so only album_asset names the container first.
      lines[id] =
          line + (thing.type == "album_asset" ? number(thing.container) + number(thing.item)
                                              : number(thing.item) + number(thing.container));
    }
    return lines;
  }
};

/// A device that reads the feed as it comes, page by page.
struct Device {
  std::string next;
  std::map<std::string, Table> entries = {};

  // A later entry replaces the earlier one with the same id. Memberships aren't reported when
  // their asset, album or space is deleted, so the device must drop them itself; comments stay
  // until their own deletion is reported.
  void read(const Table& page) {
    for (const Value& value : page["updates"].table().items()) {
      Table entry = value.table();
      std::string id = entry["_id"].toText();
      if (entry["deleted"].isAbsent()) {
        entries.insert_or_assign(id, entry);
        continue;
      }
      entries.erase(id);
      std::erase_if(entries, [&](const auto& other) {
        if (other.second["type"] == "comment") return false;
        for (const char* field : {"album", "asset", "space"})
          if (other.second[field].isTable() && other.second[field].table()["_id"] == id)
            return true;
        return false;
      });
    }
    next = page["links"].table()["next"].table()["href"].toText();
  }
  Lines lines() const {
    Lines lines;
    for (auto& [id, entry] : entries) lines[id] = lineOf(entry);
    return lines;
  }
};

struct HistoryTest : ServiceFixture, testing::WithParamInterface<int> {
  // The seed is the test's parameter, so a failing run can be repeated with the same choices.
  std::mt19937 random{static_cast<unsigned>(GetParam())};
  int pick(int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); }

  Model model;

  /// Sends a random request, and applies it to the model too.
  void act() {
    // The ranges don't overlap, so assets, albums and spaces never compete for an id. They are
    // small, so that requests often meet ids that exist or were deleted. One pick per statement
    // keeps the order of the draws fixed.
    std::string asset = id(1 + pick(6));
    std::string album = id(11 + pick(3));
    std::string space = id(21 + pick(3));
    std::string other = id(31 + pick(40));
    std::string value = std::to_string(pick(4));
    std::string field(1, static_cast<char>('a' + pick(2)));
    // A value of 0 is sent as null, which removes the field: {"a":3} sets `a`, {"a":null} clears
    // it.
    std::string body = "{\"" + field + "\":" + (value == "0" ? "null" : value) + "}";
    auto merge = [&](const std::string& id) {
      auto& fields = model.things[id].fields;
      if (value == "0") {
        fields.erase(field);
      } else {
        fields[field] = value;
      }
    };
    const std::string kAssets = kCatalog + "/assets/";
    const std::string kAlbums = kCatalog + "/albums/";
    const std::string kSpaces = kCatalog + "/spaces/";
    switch (pick(11)) {
      case 0: {
        // An id can be created only once: a second attempt gets 403 while the asset exists, and
        // 404 after its deletion.
        bool isNew = !model.isKnown(asset);
        expect(isNew                       ? 201
               : model.has(asset, "asset") ? 403
                                           : 404,
               ann, "PUT", kAssets + asset + "/revisions/" + other,
               R"({"subtype":"jpeg","payload":)" + body + "}");
        if (isNew) model.things[asset].type = "asset", merge(asset);
        return;
      }
      case 1: {
        std::string revision = id(1000 + pick(1'000'000'000));
        expect(model.has(asset, "asset") ? 201 : 404, ann, "PUT",
               kAssets + asset + "/revisions/" + revision, R"({"payload":)" + body + "}");
        if (model.has(asset, "asset")) merge(asset);
        return;
      }
      case 2:
        // Lets one draw in three through, so a step asks for the deletion of an asset with a
        // chance of 1 in 33, and the six asset ids aren't used up too soon.
        if (pick(3) > 0) return;
        expect(model.has(asset, "asset") ? 204 : 404, ann, "DELETE",
               kCatalog + "/assets?asset_ids=" + asset);
        if (model.has(asset, "asset")) model.remove(asset);
        return;
      case 3:
      case 4:
        expect(model.deleted.contains(album) ? 404 : 201, ann, "PUT", kAlbums + album, body);
        if (!model.deleted.contains(album)) model.things[album].type = "album", merge(album);
        return;
      case 5:
        if (pick(3) > 0) return;
        expect(model.has(album, "album") ? 204 : 404, ann, "DELETE", kAlbums + album);
        if (model.has(album, "album")) model.remove(album);
        return;
      case 6:
      case 7: {
        bool hasAlbum = model.has(album, "album");
        expect(hasAlbum ? 201 : 404, ann, "PUT", kAlbums + album + "/assets",
               R"({"assets":[{"_id":")" + asset + R"(","album_asset_id":")" + other + R"("}]})");
        // The status is 201 even if nothing is added; the response then lists no assets. This
        // happens if the asset is missing or already in the album, or if the membership's id is
        // taken.
        bool isAdded = hasAlbum && model.has(asset, "asset") &&
                       !model.joining("album_asset", album, asset) && !model.isKnown(other);
        if (hasAlbum) EXPECT_EQ(json()["assets"].table().length(), isAdded);
        if (isAdded) model.things[other] = {"album_asset", {}, album, asset};
        return;
      }
      case 8: {
        auto* membership = model.joining("album_asset", album, asset);
        expect(membership ? 204 : 404, ann, "DELETE",
               kAlbums + album + "/assets?asset_ids=" + asset);
        // The id is copied because it is the key in the map node that `remove` erases first, and
        // the id is needed after that. Returning at once also avoids the loop's iterator, which is
        // no longer valid.
        for (auto& [id, thing] : model.things)
          if (&thing == membership) return model.remove(std::string(id));
        return;
      }
      case 9: {
        bool isThere = model.has(asset, "asset");
        if (model.isKnown(other)) return;
        expect(isThere ? 201 : 404, ann, "PUT", kAssets + asset + "/comments/" + other,
               R"({"body":")" + value + R"("})");
        if (isThere) model.things[other] = {"comment", {{"body", value}}, {}, asset};
        return;
      }
      default: {
        if (model.isKnown(space) || model.isKnown(other)) return;
        // The empty container makes this look in all spaces: an asset that is in one of them gives
        // 412, whichever space is requested. No step deletes a space, so a run creates three at
        // most.
        bool isShared = model.joining("space_asset", "", asset) != nullptr;
        bool isThere = model.has(asset, "asset");
        expect(isShared  ? 412
               : isThere ? 201
                         : 404,
               ann, "PUT", kSpaces + space,
               R"({"resources":[{"type":"asset","_id":")" + asset + R"(","space_asset_id":")" +
                   other + R"("}]})",
               {{"If-None-Match", asset}});
        if (isShared || !isThere) return;
        model.things[space].type = "space";
        model.things[other] = {"space_asset", {}, space, asset};
      }
    }
  }

  Lines served() {
    Lines lines;
    for (auto [id, fields] : service->contentsOf(id(1000)))
      lines[id.toText()] = lineOf(fields.table());
    return lines;
  }
};

TEST_P(HistoryTest, ServiceModelAndDeviceAgree) {
  Device device{.next = kCatalog + "/updates"};
  for (int step = 0; step < 300; step++) {
    act();
    if (pick(5) == 0) device.read(json(ann, device.next));
    if (pick(50) == 0) start();
    if (step % 20 == 0) ASSERT_EQ(served(), model.lines()) << "step " << step;
    // A failed EXPECT doesn't end the test, so this stops the run at the first step that went
    // wrong, before later steps add failures that only follow from it.
    ASSERT_FALSE(HasFailure()) << "step " << step;
  }
  // Reads on until a page's link leads back to the address it was read from, which means that the
  // device has caught up.
  for (std::string last; last != device.next;) {
    last = device.next;
    device.read(json(ann, last));
  }
  EXPECT_EQ(served(), model.lines());
  EXPECT_EQ(device.lines(), model.lines());
}

// The end of the range is excluded, so the seeds are 1 to 8.
INSTANTIATE_TEST_SUITE_P(Seeds, HistoryTest, testing::Range(1, 9));

}  // namespace
}  // namespace talvo::cloud
