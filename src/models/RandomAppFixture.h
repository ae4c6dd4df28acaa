/*
 * Turns the usage text of a model or an event into argument values. `argumentsFor` cuts the text
 * into parameters and asks `argumentFor` for each value, which a derived fixture implements and
 * can pass on to `rightFor`. All choices draw from one seeded generator, so a run can be repeated
 * only if the draws keep their order. The lists of ids start empty, and the derived fixture has to
 * fill them.
 */
#pragma once

// Base of the tests in which random users send events to the screens of the whole app. It chooses
// the arguments of models and events by the names of their parameters.

#include "models/AppFixture.h"
#include "util/LkStringUtils.h"

namespace talvo {

struct RandomAppFixture : AppFixture {
  // In the initialisers `seed` is the parameter, so `random` doesn't read the member, which is
  // declared after it and not yet set.
  explicit RandomAppFixture(uint64_t seed) : AppFixture(seed), random(seed), seed(seed) {}
  // GoogleTest declares this pure virtual. The empty body lets a test create a derived fixture as
  // a plain object, once per seed.
  void TestBody() override {}

  std::mt19937_64 random;
  const uint64_t seed;
  // The count must not be 0, as the remainder would be undefined.
  size_t pick(size_t count) { return random() % count; }
  Value pick(const std::vector<std::string>& list) {
    // An empty list gives a made-up id of 32 letters, which also avoids picking from 0 entries.
    return list.empty() ? Value(std::string(32, 'a')) : Value(list[pick(list.size())]);
  }

  std::vector<std::string> photos, albums, comments, days;  // ids that can be arguments

  Table anyEdit() {
    // The width is from 80 to 479.
    const Size size{80 + static_cast<int>(pick(400)), 120};
    Table edit = edited(size);
    edit.set("xmpLook", "look " + std::to_string(pick(100)));
    edit.set("userOrientation", 1 + static_cast<double>(pick(8)));
    return edit;
  }
  Value rightFor(std::string_view name) {
    const std::string number = std::to_string(pick(1000));
    if (name == "assetId") return pick(photos);
    if (name == "albumId") return pick(albums);
    if (name == "commentId" || name == "itemId") return pick(comments);
    if (name == "trackId") return pick(days);
    if (name == "libraryId") return catalogId;
    if (name == "assetIds") {
      Table ids;
      // Draws up to three ids, perhaps none, and the same one may come twice.
      for (size_t i = pick(4); i > 0; i--) ids.append(pick(photos));
      return ids;
    }
    if (name == "name" || name == "text" || name == "channel" || name == "appState" ||
        name == "token")
      return "words " + number;
    if (name == "folder") return apps[0]->device.process->disk().root() + "/words " + number;
    // The years run from 2010 to 2024.
    if (name == "date") return "20" + std::to_string(10 + pick(15)) + "-02-03T04:05:06";
    if (name == "grouping") return std::array{"date", "events", "keywords", "people"}[pick(4)];
    if (name == "url") return "resource:///ivq_workflow.html";
    if (name == "assetUrls") return Table::list({"assets://none"});
    if (name == "emails") return Table::list({"friend" + number + "@example.com"});
    if (name == "row") return Table{{"email", "friend" + number + "@example.com"}};
    if (name == "settings") return anyEdit();
    if (name == "resolveWith") return std::array{"local", "server", "fork"}[pick(3)];
    // Prefixes are tested after the exact names above, so those win.
    if (name.starts_with("is") || name.starts_with("only")) return pick(2) == 0;
    if (name == "limit" || name == "id" || name == "requestTime") return pick(9);
    if (name == "info") return Table{{"zoomed", true}};
    return {};  // may be left out
  }
  virtual Value argumentFor(const std::string& name, bool isOptional) = 0;
  /// `usage` is a text such as "loupe(assetId: string, [albumId: string])".
  Values argumentsFor(const std::string& usage) {
    Values values;
    // For "loupe(assetId: string, [albumId: string])" this points at the "a" of assetId, and the
    // length below drops the closing bracket. The split yields "assetId: string" and " [albumId:
    // string]". Commas separate parameters only, so a type must not contain one.
    const size_t begin = usage.find('(') + 1;
    for (const std::string& part :
         LkStringUtils::split(usage.substr(begin, usage.size() - begin - 1), ",")) {
      const size_t start = part.find_first_not_of(" [");
      // An empty parameter list leaves nothing but a blank part, which must not become an
      // argument.
      if (start == part.npos) break;
      // Takes the name up to the colon, here "albumId", and treats a part with a "[" as optional.
      values.push(argumentFor(part.substr(start, part.find_first_of(":].", start) - start),
                              part.find('[') != part.npos));
    }
    return values;
  }
};

}  // namespace talvo
