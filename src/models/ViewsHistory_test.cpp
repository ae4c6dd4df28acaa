// Two users add, date, name, like, tag, file and delete photos. Again and again, each grid and each
// of its groups has to show exactly the photos that belong there, in the right order. This is
// computed from all documents, in the slowest and simplest way.
//
// To print the steps of a seed that fails: TEST_SEEDS=7 build/dev/models_test
// --gtest_filter='ViewsHistory*'

#include <set>

#include "catalog/IndexTables.h"
#include "models/RandomAppFixture.h"
#include "testing/Seeds.h"
#include "util/LkDate.h"
#include "util/LkStringUtils.h"

namespace talvo {
namespace {

using LkStringUtils::lower;
using Names = std::set<std::string>;

struct Photo {
  std::string id, date, event, importer;
  bool isVideo = false;
  Names fans, albums, keywords, people;

  /// The day in its groups; empty for a photo without a date and time.
  std::string day() const { return date.size() > 10 ? date.substr(0, 10) : ""; }
};
using Photos = std::vector<Photo>;

/// A screen that shows photos, or groups of them.
struct View {
  std::string name;
  std::string argument = {};  // the album or the grouping
  std::string filter = {};
  AppFixture::Screen screen = {};
};

struct ViewsHistory : RandomAppFixture {
  using RandomAppFixture::RandomAppFixture;
  Value argumentFor(const std::string&, bool) override { return {}; }

  const cloud::User ben = join();  // has no name
  cloud::User join() {
    cloud::User user = cloud.signUp("ben@example.com", "secret", "", "");
    letIn(user, "ben@example.com");
    return user;
  }
  App phone{*this, "phone", ann}, laptop{*this, "laptop", ben};
  std::map<App*, std::vector<View>> open;

  std::string told;
  void tell(const App& app, const std::string& what, const Values& values = {}) {
    told += app.name + ": " + what + " " + onOneLine(Table::list(values)) + "\n";
  }

  // What the documents say.

  static Names keysOf(const Value& record) {
    Names keys;
    for (auto [key, value] : record.tableOrEmpty()) keys.insert(lower(key.toText()));
    return keys;
  }
  Photos photosOn(App& app) {
    std::map<std::string, Photo> known;
    std::multimap<std::string, std::string> albumsOf;
    for (Value from = 1;;) {
      const double since = from.number();
      const Table page = app.device
                             .dataOf([&] {
                               return app.device.catalog->shared()->docStore().changedDocsP(
                                   {{"fromChangeCounter", since}});
                             })
                             .table();
      if (page.length() == 0) break;
      from = page["continueFrom"];
      for (const Value& value : page.items()) {
        const Table document = value.table();
        if (document["_deleted"].isTrue()) continue;
        const std::string id = document["_docId"].toText();
        auto idIn = [&](const char* field) {
          return document[field].tableOrEmpty()["_id"].textOrEmpty();
        };
        if (document["_docType"] == "album_asset") albumsOf.emplace(idIn("asset"), idIn("album"));
        // A photo is shown as soon as there is a picture of it, here or on the service.
        if (document["_docType"] != "asset" || !IndexTables::hasThumbnail(document)) continue;
        const Table source = document["importSource"].tableOrEmpty();
        known[id] = {.id = id,
                     .date = document["captureDate"].textOrEmpty(),
                     .event = document["eventName"].textOrEmpty(),
                     .importer = source["importedBy"].textOrEmpty(),
                     .isVideo = source["contentType"] == "video/mp4",
                     .fans = keysOf(document["favorites"]),
                     .albums = {},
                     .keywords = keysOf(document["keywords"]),
                     .people = keysOf(document["people"])};
      }
    }
    Photos photos;
    for (auto& [id, photo] : known) {
      for (auto [it, end] = albumsOf.equal_range(id); it != end; ++it)
        photo.albums.insert(it->second);
      photos.push_back(photo);
    }
    return photos;
  }

  static std::string latestFirst(Photos photos) {
    std::ranges::stable_sort(photos, std::greater(), &Photo::date);
    return idsOf(photos);
  }
  static std::string earliestFirst(Photos photos) {
    std::ranges::stable_sort(photos, std::less(), &Photo::date);
    return idsOf(photos);
  }
  static std::string idsOf(const Photos& photos) {
    std::string ids;
    for (const Photo& photo : photos) ids += photo.id + " ";
    return ids;
  }
  static Photos chosen(Photos photos, auto condition) {
    std::erase_if(photos, [&](const Photo& photo) { return !condition(photo); });
    return photos;
  }

  /// Divides the photos of an event where more than six days lie between two of them.
  static std::vector<std::string> occasionsOf(Photos event) {
    std::ranges::stable_sort(event, std::less(), &Photo::date);
    std::vector<Photos> occasions;
    for (const Photo& photo : event) {
      const bool isLater = occasions.empty() || *LkDate::differenceInDays(
                                                    occasions.back().back().day(), photo.day()) > 6;
      if (isLater) occasions.emplace_back();
      occasions.back().push_back(photo);
    }
    std::vector<std::string> ids;
    for (const Photos& occasion : occasions) ids.push_back(idsOf(occasion));
    return ids;
  }

  /// Returns the ids in each group that the view has to show. A plain list is one group.
  static std::multiset<std::string> expected(const Photos& all, const View& view) {
    const std::string& argument = view.argument;
    const Photos photos = chosen(all, [&](const Photo& photo) {
      if (view.name == "album") return photo.albums.contains(argument);
      if (view.name == "favorites" || view.filter == "favorites") return !photo.fans.empty();
      return view.filter != "videos" || photo.isVideo;
    });
    if (view.name != "tracksArray") return {latestFirst(photos)};

    std::multiset<std::string> groups;
    std::map<std::string, Photos> days, events, tags, people;
    for (const Photo& photo : photos) {
      if (!photo.day().empty())
        (photo.event.empty() ? days[photo.day()] : events[lower(photo.event)]).push_back(photo);
      for (const std::string& tag : argument == "people" ? photo.people : photo.keywords)
        tags[tag].push_back(photo);
      people[photo.importer].push_back(photo);
    }
    if (argument == "date")
      for (const auto& [day, group] : days) groups.insert(earliestFirst(group));
    if (argument == "date" || argument == "events")
      for (const auto& [event, group] : events)
        for (const std::string& occasion : occasionsOf(group)) groups.insert(occasion);
    if (argument == "keywords" || argument == "people")
      for (const auto& [tag, group] : tags) groups.insert(earliestFirst(group));
    if (argument == "addedBy")
      for (const auto& [person, group] : people) groups.insert(latestFirst(group));
    return groups;
  }

  // What the screens show.

  static std::vector<std::string> idsIn(const Screen& screen) {
    static const std::regex kId("id = ([^}]*), \\}|id = ([0-9a-f]{32}), ");
    const std::string text = screen.text();
    std::vector<std::string> ids;
    for (std::sregex_iterator it(text.begin(), text.end(), kId), end; it != end; ++it)
      ids.push_back((*it)[1].matched ? (*it)[1] : (*it)[2]);
    return ids;
  }
  static std::string photosIn(const Screen& screen) {
    std::string ids;
    for (const std::string& id : idsIn(screen)) ids += id.substr(0, 32) + " ";
    return ids;
  }
  static Value filterOf(const View& view) {
    return view.filter.empty() ? Value() : Value(view.filter);
  }
  std::multiset<std::string> shownBy(App& app, const View& view) {
    if (view.name != "tracksArray") return {photosIn(view.screen)};
    std::vector<Screen> groups;
    for (const std::string& id : idsIn(view.screen))
      groups.push_back(
          app.library.open("trackCollection", {Value(), view.argument, filterOf(view), id}));
    world.runFor(1);
    std::multiset<std::string> shown;
    for (const Screen& group : groups) {
      shown.insert(photosIn(group));
      group.close();
    }
    return shown;
  }

  std::vector<View> openViews(App& app) {
    std::vector<View> views{{"allPhotos"}, {"favorites"}};
    for (const std::string& album : app.device.column("SELECT id FROM albums"))
      views.push_back({"album", album});
    for (const char* grouping : {"date", "events", "keywords", "people", "addedBy"})
      for (const char* filter : {"", "favorites", "videos"})
        views.push_back({"tracksArray", grouping, filter});
    for (View& view : views)
      view.screen = view.name == "tracksArray"
                        ? app.library.open(view.name, {view.argument, filterOf(view)})
                    : view.name == "album" ? app.library.open(view.name, {view.argument})
                                           : app.library.open(view.name);
    return views;
  }
  void check(App& app) {
    const std::vector<View> fresh = openViews(app);
    settle(4);
    const Photos photos = photosOn(app);
    for (const auto& [age, views] : {std::pair("earlier", open[&app]), std::pair("now", fresh)})
      for (const View& view : views)
        EXPECT_EQ(shownBy(app, view), expected(photos, view))
            << view.name << " " << view.argument << " " << view.filter << " on the " << app.name
            << ", opened " << age;
    open[&app] = fresh;
  }

  // The history.

  std::string anyDate() {
    return std::array{"2013-01-01T00:00:00", "2013-01-01T23:59:59-08:00", "2013-01-02T00:00:00Z",
                      "2013-01-08T12:00:00", "2013-01-09T12:00:00.123",   "2012-02-29T12:00:00",
                      "2013-01-05"}[pick(7)];
  }
  std::string anyName() {
    return std::array{"Trip", "trip", "100%", "Ünal", "ÜNAL", "'x' \"", "1"}[pick(7)];
  }
  void send(App& app, const Screen& from, const std::string& name, const Values& arguments,
            const std::string& event, const Values& values = {}) {
    tell(app, name, arguments);
    tell(app, "  " + event, values);
    from.open(name, arguments).send(event, values);
  }
  void step() {
    App& app = *apps[pick(2)];
    photos = app.device.column("SELECT docId FROM coreInfo ORDER BY docId");
    albums = app.device.column("SELECT id FROM albums ORDER BY id");
    const Value photo = pick(photos), some = Table::list({photo, pick(photos)});
    const Screen albumList = app.library.open("albumsViewModel");
    auto write = [&](const char* field, const std::string& key, const std::string& value) {
      tell(app, "writes", {photo, field, key, value});
      const std::string id = photo.toText();
      app.device.in(
          [&] { app.device.writeP("asset", id, {{field, Table{{key, value}}}})->runUntilDone(); });
    };
    const size_t kind = pick(14);
    if (kind < 2) {
      tell(app, "imports", {app.device.import(anyDate())});
    } else if (kind < 3) {
      send(app, app.library, "assetDateEditModel", {photo}, "setDate", {anyDate()});
    } else if (kind < 5) {
      send(app, app.library, "trackSplitModel", {some, "date\t2013-01-01"}, "setEventName",
           {anyName()});
    } else if (kind < 6) {
      send(app, app.library, "loupe", {photo}, "toggleFavorite");
    } else if (kind < 8) {
      write(pick(2) == 0 ? "keywords" : "people", anyName(), "yes");
    } else if (kind < 9) {
      write("importSource", "contentType", "video/mp4");
    } else if (kind < 10) {
      send(app, app.library, "photoDeletion", {}, "deleteAssets", {Table::list({photo})});
    } else if (kind < 11) {
      auto& reachability = app.device.process->reachability();
      tell(app, "loses or finds the network");
      reachability.set(reachability.status() == "wifi" ? "unreachable" : "wifi");
    } else if (albums.size() < 2) {
      albumList.open("createAlbum", {anyName()});
    } else if (kind < 13) {
      send(app, app.library, "albumsViewModel", {}, "addToAlbum", {pick(albums), some});
    } else {
      send(app, albumList, "albumDetailViewModelForAlbumId", {pick(albums)}, "removeFromAlbum",
           {some});
    }
  }

  void run() {
    for (App* app : apps)
      for (int i = 0; i < 3; i++) app->device.import(anyDate());
    settle();
    for (int round = 0; round < 5 && !HasFailure(); round++) {
      for (int i = 0; i < 12; i++) step();
      settle();
      for (App* app : apps) check(*app);
    }
    if (HasFailure()) std::cout << "seed " << seed << "\n" << told;
  }
};

TEST(ViewsHistoryTest, ShowsWhatTheDocumentsSay) {
  for (uint64_t seed : seeds(2)) {
    ViewsHistory views(seed);
    views.run();
    views.TearDown();
    if (HasFailure()) break;
  }
}

}  // namespace
}  // namespace talvo
