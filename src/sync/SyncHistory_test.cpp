// Random histories of a library that Ann shares with Ben: edits of every kind on four devices,
// while networks, disks, devices and the service fail. After the last fault, all devices and the
// service have to agree, no edit may be lost, and all syncing has to come to rest.
//
// In every fourth history the devices keep their documents in the slot store, and so sync in
// another way. That way uploads no renditions and can't resolve conflicts, so only documents
// without a conflict are compared.
//
// Every fifth history is about the looks of two photos. These change all the time, often back to an
// earlier look, while conflicts are resolved and updates arrive in small pages.
//
// If a seed fails, its steps are printed. It can be run alone, and with only some of its steps:
//
//   TEST_SEEDS=7 SYNC_STEPS=0-20,34 build/dev/sync_test --gtest_filter='*EndsInAgreement*'
//
// With SYNC_DOC=(a photo's id), this also prints what each device and the service have of that
// photo. scripts/histories runs new seeds on all cores.
//
// To add a new kind of edit, add a case to `editAnything`. If the edit writes the step's own
// `value`, the history checks that it isn't lost.

#include <array>
#include <set>

#include "catalog/ZuCatAlbums.h"
#include "catalog/ZuCatCaptions.h"
#include "catalog/ZuCatComments.h"
#include "catalog/ZuCatConflicts.h"
#include "catalog/ZuCatCopying.h"
#include "catalog/ZuCatDateCorrection.h"
#include "catalog/ZuCatDeletion.h"
#include "catalog/ZuCatEvents.h"
#include "catalog/ZuCatFavorites.h"
#include "catalog/ZuCatSharing.h"
#include "core/Contains.h"
#include "core/Format.h"
#include "core/JsonNull.h"
#include "core/LkTableUtils.h"
#include "documents/AlbumFields.h"
#include "media/HxZuRenditionServer.h"
#include "sync/SyncFixture.h"
#include "testing/Seeds.h"
#include "util/LkStringUtils.h"

namespace talvo {
namespace {

using LkTableUtils::derefOpt;

/// A set of numbers, such as "3,8-20".
struct Numbers {
  explicit Numbers(const char* text, const char* otherwise) {
    for (const std::string& part : LkStringUtils::split(text ? text : otherwise, ",")) {
      const size_t dash = part.find('-');
      const int first = std::stoi(part);
      const int last = dash == part.npos ? first : std::stoi(part.substr(dash + 1));
      for (int i = first; i <= last; i++) all.push_back(i);
    }
  }
  bool has(int number) const { return contains(all, number); }
  std::vector<int> all;
};

constexpr int kSteps = 100;

struct History : SyncFixture {
  explicit History(uint64_t seed)
      : SyncFixture(seed + 1, {.folder = {}, .pageSize = isAboutLooks(seed) ? 3u : 100u}),
        seed(seed) {
    usesSlotStore = seed % 4 == 3;
    letIn(ben, "ben@example.com");
    for (const char* name : {"phone", "tablet", "laptop"}) add(name, ann);
    add("ben's phone", ben);
  }

  const uint64_t seed;
  static bool isAboutLooks(uint64_t seed) { return seed % 5 == 0 && seed % 4 != 3; }
  void TestBody() override {}

  // Randomness. Each step has its own seed, so it stays the same when other steps are left out.

  std::mt19937_64 random;
  int pick(size_t count) { return static_cast<int>(random() % count); }
  std::string pick(const std::vector<std::string>& list) {
    return list.empty() ? "" : list[static_cast<size_t>(pick(list.size()))];
  }

  // What the users have done.

  struct Edit {
    int device;
    std::string what;  // "caption of 3f5a..."
    std::string value;
    std::string user;  // the id of who did it
    bool isAccepted = false;
    std::string_view resolvedWith = "local";  // if there was a conflict
  };
  std::deque<Edit> edits;
  std::set<std::string> deleted;  // ids that somebody tried to delete
  std::string told;

  void tell(const std::string& line) {
    told += formatText("%6.1f ", world.now() - begun) + line + "\n";
  }
  std::string nameOf(int device) const {
    constexpr const char* kNames[] = {"phone", "tablet", "laptop", "ben"};
    return kNames[device];
  }

  /// Makes an edit on a device, and records whether the app reports it as done.
  void edit(int number, const std::string& what, const std::string& value,
            const auto& makePromise) {
    tell(nameOf(number) + ": " + what + " = " + value);
    Edit& made = edits.emplace_back(Edit{number, what, value, device(number).owner().id});
    device(number).in([&] {
      makePromise()
          ->observeP([&made](const Outcome& outcome) {
            made.isAccepted = outcome.isData();
            // Only now the album's id is known.
            if (made.what == "album") made.what = "name of " + outcome[0].toText();
          })
          ->runUntilDone();
    });
  }
  Device& device(int number) { return *devices[static_cast<size_t>(number)]; }

  void editAnything(int number) {
    Device& d = device(number);
    const std::string value = "v" + std::to_string(edits.size()) + "v";
    // Without renditions, the grid doesn't show other devices' photos.
    const std::vector<std::string> photos =
        d.column(usesSlotStore ? "SELECT docId FROM importSource" : "SELECT docId FROM coreInfo");
    const std::vector<std::string> albums = d.column("SELECT docId FROM albums");
    std::string photo = pick(photos);
    const std::string album = pick(albums);
    if (isAboutLooks(seed)) {
      photo = edits[static_cast<size_t>(pick(2))].what.substr(6);
      if (!contains(photos, photo)) return;
    }
    auto onPhoto = [&](const char* field, const std::string& to, const auto& makePromise) {
      edit(number, std::string(field) + " of " + photo, to, makePromise);
    };
    ZuCatalogService& catalog = *d.catalog;
    constexpr int kAboutLooks[] = {1, 4, 5, 8, 8, 8, 8, 8, 8, 9, 14, 14};
    const int kind = photo.empty()        ? 0
                     : isAboutLooks(seed) ? kAboutLooks[pick(std::size(kAboutLooks))]
                                          : pick(20);
    switch (kind) {
      case 0: {
        const std::string id = d.in([] { return LkIdGenerator::uuidInLowercaseHex(); });
        return edit(number, "photo " + id, "new", [&] {
          return d.importP(id, "20" + std::to_string(10 + pick(15)) + "-05-02T08:07:06");
        });
      }
      case 1:
      case 2:
      case 3:
        return onPhoto("caption", value,
                       [&] { return ZuCatCaptions::setAssetCaptionP(catalog, photo, value); });
      case 4:
        return onPhoto("event", value, [&] {
          return ZuCatEvents::attachEventToPhotosP(catalog, Table::list({photo}), value);
        });
      case 5:
        return onPhoto("favorite", "changed", [&] {
          return ZuCatFavorites::setMyFavoriteP(catalog, photo, pick(2) == 0);
        });
      case 6:
        return onPhoto("flag", "changed", [&] {
          return ZuCatFavorites::setMyFlagP(catalog, photo, pick(2) == 0 ? "pick" : "reject");
        });
      case 7:
        return onPhoto("date", "changed", [&] {
          return ZuCatDateCorrection::correctCaptureDateP(
              catalog, Table::list({photo}),
              "19" + std::to_string(10 + pick(90)) + "-01-01T00:00:00");
        });
      case 8: {
        // If a look comes again, its renditions are the same.
        const std::string look =
            isAboutLooks(seed) && pick(2) == 0 ? pick({"warm", "cold"}) : value;
        return onPhoto("look", look, [&] { return developP(catalog, photo, look); });
      }
      case 9:
        return onPhoto("copy", "new", [&] {
          return HxZuRenditionServer::of(catalog).prepareForCopyP(photo)->mapDataP(
              [kept = d.catalog, photo] { return ZuCatCopying::copyPhotoP(*kept, photo); });
        });
      case 10: {
        const std::string shared = pick(d.column("SELECT DISTINCT albumId FROM space_album"));
        const std::string into = pick(3) > 0 ? shared : "";
        return onPhoto("comment", value,
                       [&] { return ZuCatComments::addCommentP(catalog, into, photo, value); });
      }
      case 11: {
        const std::string comment =
            pick(d.column("SELECT docId FROM comment WHERE assetId IS NOT NULL"));
        if (comment.empty()) return;
        const Table document = d.document("comment", comment);
        const auto authors =
            d.column("SELECT author_id FROM comment WHERE docId == '" + comment + "'");
        if (authors.empty()) return;  // it has just been deleted
        if (d.owner().id == ben.id && authors[0] != ben.id) {
          // The service refuses that, if it has the comment already.
          if (document["author"].isAbsent()) deleted.insert(derefOpt(document, "body").toText());
          d.in([&] { ZuCatComments::deleteCommentP(catalog, comment)->runUntilDone(); });
          return;
        }
        deleted.insert(derefOpt(document, "body").toText());
        return edit(number, "comment " + comment, "deleted",
                    [&] { return ZuCatComments::deleteCommentP(catalog, comment); });
      }
      case 12:
        deleted.insert(photo);
        return edit(number, "photo " + photo, "deleted",
                    [&] { return ZuCatDeletion::deletePhotoP(catalog, photo); });
      case 13: {
        const bool isAlbum = !album.empty() && pick(2) == 0;
        const bool isShared = pick(3) > 0;
        return edit(number, "share of " + (isAlbum ? album : photo), isShared ? "made" : "ended",
                    [&]() -> AnyPromise {
                      using namespace ZuCatSharing;
                      if (isShared)
                        return isAlbum ? shareAlbumP(catalog, album) : shareAssetP(catalog, photo);
                      return isAlbum ? unshareAlbumP(catalog, album)
                                     : unshareAssetP(catalog, photo);
                    });
      }
      case 14:
        if (isAboutLooks(seed)) {
          tell(nameOf(number) + ": looks at " + photo);
          return d.in(
              [&] { HxZuRenditionServer::of(catalog).prepareForCopyP(photo)->runUntilDone(); });
        }
        [[fallthrough]];
      default:
        editAlbum(number, album, photo, value);
    }
  }

  void editAlbum(int number, const std::string& album, const std::string& photo,
                 const std::string& value) {
    ZuCatalogService& catalog = *device(number).catalog;
    switch (album.empty() ? 0 : pick(10)) {
      case 0:
        return edit(number, "album", value,
                    [&] { return ZuCatAlbums::createAlbumP(catalog, value); });
      case 1:
      case 2:
        return edit(number, "name of " + album, value,
                    [&] { return ZuCatAlbums::renameAlbumP(catalog, album, value); });
      case 3:
        deleted.insert(album);
        return edit(number, "album " + album, "deleted",
                    [&] { return ZuCatAlbums::deleteAlbumP(catalog, album); });
      case 4:
      case 5:
        return edit(number, photo + " in " + album, "removed", [&] {
          return ZuCatAlbums::removeAssetsFromAlbumP(catalog, album, Table::list({photo}));
        });
      case 6:
        return edit(number, "cover of " + album, "changed",
                    [&] { return ZuCatAlbums::setAlbumCoverImageP(catalog, album, photo); });
      default:
        return edit(number, photo + " in " + album, "added", [&] {
          return ZuCatAlbums::addAssetsToAlbumP(catalog, album, Table::list({photo}));
        });
    }
  }

  // Faults.

  /// How often a request may have been carried out without the device knowing.
  int interruptions = 0;

  void failSomehow() {
    cloud::Fault fault{.method = pick(2) == 0 ? "PUT" : "*",
                       .path = pick(3) == 0 ? "*/updates" : "*/v1.0/catalogs/*",
                       .times = 1 + random() % 5};
    auto answer = [&](int status) {
      fault.answer = HttpResponse{.status = status, .headers = {}, .body = std::string("{}")};
      return "status " + std::to_string(status);
    };
    std::string what;
    switch (pick(6)) {
      case 0:
        what = answer(pick(2) == 0 ? 500 : 503);
        break;
      case 1:
        what = answer(429);
        if (fault.times % 2 == 0) {  // or a proxy on the way, which knows of nothing
          what = answer(404);
          if (fault.method == "*") fault.method = "DELETE";
          if (pick(2) == 0) {  // or the service itself denies for a moment what it has
            what = "denials";
            fault.method = pick({"PUT", "POST", "GET"});
            fault.answer->headers.add("X-Result-Code", "1000");
            interruptions += static_cast<int>(fault.times);
          }
        }
        break;
      case 2:
        what = answer(401);
        break;
      case 3:
        fault.losesAnswer = true;
        interruptions += static_cast<int>(fault.times);
        what = "lost answers";
        break;
      case 4:
        fault.losesRequest = true;
        what = "lost requests";
        break;
      default:
        fault.delay = 5 + pick(100);
        interruptions += static_cast<int>(fault.times);
        what = "slow answers";
    }
    tell("service: " + what + " for " + fault.method + " " + fault.path + ", " +
         std::to_string(fault.times) + " times");
    cloud.faults().add(fault);
  }

  void kill(int number) {
    Device& d = device(number);
    interruptions++;
    tell(nameOf(number) + ": killed");
    d.process->disk().faults = {.worksFor = random() % 60};
    world.runFor(pick(20) / 10.0);
    d.kill();
    world.runFor(pick(20));
    d.start();
  }

  /// Signs the user out, and Ann or Ben in. Both use the tablet.
  void signOutAndIn(int number) {
    Device& d = device(number);
    interruptions++;
    const bool isForBen = number == kTablet ? pick(2) == 0 : d.owner().id == ben.id;
    tell(nameOf(number) + ": signs out, then " + (isForBen ? "Ben" : "Ann") + " signs in");
    d.handTo(isForBen ? ben : ann, pick(20));
  }
  static constexpr int kTablet = 1;

  /// Ann removes him from the library for so many seconds.
  void banBen(double seconds) {
    interruptions++;
    tell("Ben is no member");
    cloud.answer(ann.request("POST", "/v1.0/catalogs/" + catalogId,
                             R"({"users":["-mailto:ben@example.com"]})"));
    benReturnsAt = world.now() + seconds;
  }
  void letBenReturn() {
    if (!std::exchange(benReturnsAt, {})) return;
    tell("Ben is a member again");
    letIn(ben, "ben@example.com");
  }
  std::optional<double> benReturnsAt;  // while he isn't a member

  void step(int number) {
    random.seed(seed * 1000 + static_cast<uint64_t>(number));
    if (benReturnsAt && *benReturnsAt < world.now()) letBenReturn();
    const int on = pick(devices.size());
    sim::SimulatedReachability& way = device(on).process->reachability();
    const int kind = pick(100);
    if (kind < 15 && isAboutLooks(seed)) {
      resolveConflicts(on);
    } else if (kind < 75) {
      editAnything(on);
    } else if (kind < 85) {
      way.set(way.status() == "wifi" ? "unreachable" : "wifi");
      interruptions++;
      tell(nameOf(on) + ": " + way.status());
    } else if (kind < 93) {
      failSomehow();
    } else if (kind < 96) {
      kill(on);
    } else if (kind < 99) {
      signOutAndIn(on);
    } else if (pick(2) == 0) {
      banBen(pick(200));
    } else {
      interruptions++;
      tell("service: killed");
      cloud.kill();
      world.runFor(pick(30));
      cloud.start();
    }
    world.runFor(pick(60) / (isAboutLooks(seed) && pick(2) == 0 ? 100.0 : 10.0));
  }

  void resolveConflicts(int number) {
    Device& d = device(number);
    for (const std::string& photo :
         d.column("SELECT docId FROM zuUploadStatus WHERE zuUploadStatus == '_conflict'")) {
      const char* choice = std::array{"local", "server", "fork"}[pick(3)];
      tell(nameOf(number) + ": conflict of " + photo + " resolved with " + choice);
      for (Edit& edit : edits)
        if (edit.device == number && edit.resolvedWith != "server" &&
            edit.what.find(photo) != std::string::npos)
          edit.resolvedWith = choice;
      if (choice == std::string_view("fork"))
        d.outcomeOf([&] { return HxZuRenditionServer::of(*d.catalog).prepareForCopyP(photo); });
      d.outcomeOf([&] {
        return ZuCatConflicts::resolveConflictP(*d.catalog, photo,
                                                ZuCatConflicts::toResolveWith(choice));
      });
    }
  }

  // Checks at the end.

  /// A device's documents that others receive too, without the deleted ones and without its own
  /// notes.
  struct Documents {
    std::map<std::string, std::string> texts;
    /// In the slot store: the documents in conflict, and the memberships of photos and albums in
    /// conflict.
    std::set<std::string> heldBack;
  };
  Documents documentsOf(Device& d) {
    Documents documents;
    std::vector<Table> memberships;
    for (Value from = 1;;) {
      const Value since = from;
      const Table page = d.dataOf([&] {
                            return d.catalog->shared()->docStore().changedDocsP(
                                {{"fromChangeCounter", since.number()}, {"limit", 50}});
                          }).table();
      if (page.length() == 0) break;
      for (const Value& value : page.items()) {
        const Table document = value.table();
        const std::string type(Document::typeOf(document)), id = document["_docId"].toText();
        if (Document::isDeleted(document) || !isShared(type)) continue;
        if (!derefOpt(document, "_syncStatus", "zu", "conflicts").isAbsent())
          documents.heldBack.insert(id);
        Table shared;
        for (auto [key, field] : document)
          if (!key.isText() || !key.text().starts_with('_') || key == "_serverProvidedMetadata")
            shared.set(key, field);
        documents.texts[id] = type + " " + onOneLine(shared);
        if (type == Document::kAlbumAsset) memberships.push_back(document);
      }
      from = page["continueFrom"];
    }
    // Memberships of a missing album or photo don't count.
    for (const Table& membership : memberships)
      for (const char* of : {"album", "asset"}) {
        const std::string id = membership["_docId"].toText();
        const std::string other = derefOpt(membership, of, "_id").toText();
        if (!documents.texts.contains(other)) documents.texts.erase(id);
        if (documents.heldBack.contains(other)) documents.heldBack.insert(id);
      }
    inConflict.insert(documents.heldBack.begin(), documents.heldBack.end());
    return documents;
  }
  bool isShared(std::string_view type) const {
    if (!usesSlotStore) return type != Document::kCatalog;
    return type == Document::kAsset || type == Document::kAlbum || type == Document::kAlbumAsset;
  }
  std::set<std::string> inConflict;  // on any device

  std::vector<double> changeCounters() {
    std::vector<double> counters;
    for (auto& d : devices)
      counters.push_back(
          d->dataOf([&] { return d->catalog->shared()->docStore().docChangeCounterP(); }).number());
    return counters;
  }

  /// Prints what each device has of an asset, and all requests about it.
  void showDocument(const std::string& id) {
    for (auto& d : devices) std::cout << "device: " << onOneLine(d->document("asset", id)) << "\n";
    for (const auto& [request, status] : cloud.served())
      if (request.url.find(id) != std::string::npos)
        std::cout << status << " " << request.method << " " << request.url << " "
                  << request.body.view() << "\n";
  }

  void expectAgreement(const Table& service) {
    std::vector<Documents> documents;
    std::set<std::string> ids;
    for (auto [id, value] : service) ids.insert(id.toText());
    for (auto& d : devices)
      for (const auto& [id, text] : documents.emplace_back(documentsOf(*d)).texts) ids.insert(id);
    for (const std::string& id : ids) {
      const Table there = service[id].tableOrEmpty();
      std::string expected;
      for (int number = 0; number < static_cast<int>(devices.size()); number++) {
        const auto& [texts, heldBack] = documents[static_cast<size_t>(number)];
        if (heldBack.contains(id)) continue;
        const std::string text = texts.contains(id) ? texts.at(id) : "nothing";
        EXPECT_EQ(text == "nothing", there.empty())
            << nameOf(number) << " has " << text << ", the service " << onOneLine(there);
        if (expected.empty()) {
          expected = text;
          if (there["type"] == Document::kAsset)
            expectSame(device(number).document("asset", id), there);
        }
        EXPECT_EQ(text, expected) << nameOf(number) << " differs in " << id;
      }
    }
  }

  void expectSame(const Table& document, const Table& there) {
    for (auto [key, value] : derefOpt(there, "payload").table())
      if (key != "type" && value != JsonNull::value() &&
          !(value.isTable() && value.table().empty()))
        EXPECT_EQ(onOneLine(document[key]), onOneLine(value))
            << key.toText() << " of " << document["_docId"].toText();
    if (!usesSlotStore) expectPictures(document, there);
  }

  void expectPictures(const Table& document, const Table& there) {
    const std::string id = document["_docId"].toText();
    // If somebody deleted the source photo before the service could copy its original, the copy
    // says so.
    const bool isLost = isCopy(id) && AssetFields::originalStatus.in(document) == "lost";
    EXPECT_TRUE(isLost || derefOpt(there, "files", "/rels/rendition_type/1024").isText())
        << "preview of " << id;
    if (const Value look = derefOpt(document, "develop", "xmpBase");
        look.isText() && !isCopy(id) && !isReturnedTo(look.toText(), id))
      for (const auto& [name, type] :
           {std::pair("preview", "1024"), {"thumbnail", "144h"}, {"thumbnail2x", "thumbnail2x"}})
        EXPECT_EQ(derefOpt(there, "files", "/rels/rendition_type/" + std::string(type)).toText(),
                  HxDigest::digest(picture(look.toText() + name), "SHA256").hex)
            << name << " of " << id << ", which looks like " << look.toText();
    const Value original = derefOpt(there, "files", "/rels/master");
    if (original.isAbsent() && isLost) return;
    EXPECT_EQ(original.toText(), derefOpt(document, "importSource", "sha256").toText())
        << "original of " << id;
  }

  /// Returns whether a device changed this look, and later went back to it by resolving a conflict.
  /// If its renditions hadn't been uploaded by then, no device has them any more.
  bool isReturnedTo(const std::string& look, const std::string& photo) const {
    const std::string what = "look of " + photo;
    const auto made = std::ranges::find_if(
        edits, [&](const Edit& edit) { return edit.what == what && edit.value == look; });
    return std::any_of(made, edits.end(), [&](const Edit& later) {
      return later.what == what && later.value != look && later.device == made->device &&
             later.resolvedWith != "local";
    });
  }

  void expectOneGrid(const Table& service) {
    // If nobody has the original or a picture of a copy, only the device that made it shows it.
    auto isEmptyCopy = [&](const std::string& id) {
      return isCopy(id) && derefOpt(service[id], "files").tableOrEmpty().empty();
    };
    auto gridOf = [&](int number) {
      std::vector<std::string> grid =
          device(number).column("SELECT docId FROM coreInfo ORDER BY captureDate DESC, docId");
      std::erase_if(grid, isEmptyCopy);
      return grid;
    };
    const std::vector<std::string> grid = gridOf(0);
    for (int number = 1; number < static_cast<int>(devices.size()); number++)
      EXPECT_EQ(gridOf(number), grid) << nameOf(number);
  }

  bool isCopy(const std::string& photo) const {
    return std::ranges::none_of(edits, [&](const Edit& edit) {
      return edit.what == "photo " + photo && edit.value == "new";
    });
  }

  /// Returns the bodies of all requests that the service has carried out, or of those that got
  /// lost.
  enum class Sent : uint8_t { carriedOut, lost };
  std::string sent(Sent which = Sent::carriedOut) {
    std::string bodies;
    for (const cloud::Served& served : cloud.served())
      if (which == Sent::lost ? served.status == 0 : served.status >= 200 && served.status < 300)
        bodies += served.request.body.view();
    return bodies;
  }
  /// Checks that no original and no edit was uploaded again without need, that is, more often than
  /// there were interruptions.
  void expectWorkIsDoneOnce() {
    std::map<std::string, int> times;
    for (const cloud::Served& served : cloud.served()) {
      if (served.status < 200 || served.status >= 300 || served.request.method == "GET") continue;
      const std::string& url = served.request.url;
      const size_t revision = url.find("/revisions/");
      std::string work = url.substr(0, revision);
      if (url.ends_with("/master")) {
        work += "/master";
      } else if (served.request.body.view().find("v\"") != std::string_view::npos) {
        work += served.request.body.view();
      } else {
        continue;
      }
      EXPECT_LE(++times[work], 1 + interruptions) << work;
    }
  }
  static std::string idIn(const std::string& what) { return what.substr(what.rfind(' ') + 1); }

  /// Checks that a photo is in an album exactly once if it was only ever added, and not at all if
  /// it was only ever removed. Skipped if the photo or the album was deleted.
  void expectMembership(const Edit& edit) {
    int added = 0, removed = 0;
    for (const Edit& other : edits)
      if (other.what == edit.what) (other.value == "added" ? added : removed)++;
    const std::string photo = edit.what.substr(0, edit.what.find(' ')), album = idIn(edit.what);
    if (deleted.contains(photo) || deleted.contains(album) || (added > 0 && removed > 0)) return;
    const auto inAlbum =
        device(0).column("SELECT assetId FROM album_asset WHERE albumId == '" + album + "'");
    EXPECT_EQ(std::ranges::count(inAlbum, photo), added > 0 ? 1 : 0) << edit.what;
  }

  /// Returns whether another device's name for the same event or album may have replaced this one.
  /// The later name counts. But if a device doesn't know that its upload of an album's name got
  /// lost, it takes the other name for the later one.
  bool gaveWay(size_t number, const std::string& lost) const {
    const Edit& edit = edits[number];
    const bool isName = edit.what.starts_with("name");
    if (!isName && !edit.what.starts_with("event")) return false;
    for (size_t i = 0; i < edits.size(); i++) {
      const bool mayWin = !isName || i > number || lost.find(edit.value) != lost.npos;
      if (mayWin && edits[i].what == edit.what && edits[i].device != edit.device) return true;
    }
    return false;
  }

  bool isInConflict(const std::string& what) const {
    return std::ranges::any_of(inConflict,
                               [&](const std::string& id) { return what.find(id) != what.npos; });
  }

  void expectNobodySpeaksForOthers(const Table& service) {
    for (auto [id, document] : service) {
      for (const Edit& edit : edits)
        if (edit.what.starts_with("comment of") && derefOpt(document, "body") == edit.value)
          EXPECT_EQ(derefOpt(document, "author", "_id").toText(), edit.user) << edit.value;
      if (isCopy(id.toText())) continue;
      const std::string like = "favorite of " + id.toText();
      for (auto [user, since] : derefOpt(document, "payload", "favorites").tableOrEmpty())
        EXPECT_TRUE(std::ranges::any_of(edits, [&](const Edit& edit) {
          return edit.what == like && user == edit.user;
        })) << like;
    }
  }

  void expectNothingIsLost(const Table& service) {
    const std::string bodies = sent(), lost = sent(Sent::lost);
    std::string texts = onOneLine(service);
    for (size_t i = 0; i < edits.size(); i++) {
      const Edit& edit = edits[i];
      const std::string id = idIn(edit.what);
      if (!edit.isAccepted || edit.resolvedWith == "server" || deleted.contains(edit.value) ||
          isInConflict(edit.what))
        continue;
      if (usesSlotStore && edit.what.starts_with("comment")) continue;  // never sent
      if (edit.value == "deleted") {
        EXPECT_TRUE(service[id].isAbsent()) << edit.what << " is still there";
      } else if (edit.value == "new" && edit.what.starts_with("photo")) {
        EXPECT_TRUE(deleted.contains(id) || service[id].isTable()) << edit.what << " is lost";
      } else if (edit.value == "added" || edit.value == "removed") {
        expectMembership(edit);
      } else if (edit.value.starts_with('v') && !deleted.contains(id)) {
        // The device may have replaced this value before anything was uploaded.
        bool isThere = gaveWay(i, lost);
        for (size_t later = i; later < edits.size() && !isThere; later++)
          isThere = edits[later].what == edit.what && edits[later].device == edit.device &&
                    (edits[later].resolvedWith == "server" ||
                     bodies.find(edits[later].value) != bodies.npos ||
                     texts.find(edits[later].value) != texts.npos);
        EXPECT_TRUE(isThere) << edit.what << " = " << edit.value << " of " << nameOf(edit.device)
                             << " is lost";
      }
    }
  }

  void run();

  double begun = world.now();
  cloud::User ben = cloud.signUp("ben@example.com", "secret", "Ben", "Example");
};

void History::run() {
  const Numbers steps(std::getenv("SYNC_STEPS"), "0-1000");
  random.seed(seed);
  for (int i = 0; i < 5; i++) {
    const std::string id = device(0).import("201" + std::to_string(i) + "-01-01T00:00:00");
    edits.push_back({0, "photo " + id, "new", ann.id, true});
  }
  world.runFor(60);
  for (int i = 0; i < kSteps; i++)
    if (steps.has(i)) step(i);

  tell("all is well again");
  cloud.faults() = {};
  letBenReturn();
  for (auto& d : devices) d->process->reachability().set("wifi");
  for (int i = 0; i < 10; i++) {
    world.runFor(60);
    for (int number = 0; number < static_cast<int>(devices.size()); number++)
      resolveConflicts(number);
    // Comments that one user wrote on the tablet aren't uploaded while the other uses it.
    if (i < 2) device(kTablet).handTo(i == 0 ? ben : ann);
  }

  if (const char* id = std::getenv("SYNC_DOC")) showDocument(id);
  const Table service = cloud.contentsOf(catalogId);
  expectAgreement(service);
  if (!usesSlotStore) expectOneGrid(service);
  expectNothingIsLost(service);
  expectNobodySpeaksForOthers(service);
  expectWorkIsDoneOnce();

  const auto counters = changeCounters();
  cloud.served().clear();
  world.runFor(600);
  EXPECT_EQ(changeCounters(), counters) << "documents still change";
  for (const cloud::Served& served : cloud.served())
    EXPECT_TRUE(served.request.method == "GET")
        << served.request.method << " " << served.request.url;
  if (HasFailure()) std::cout << "seed " << seed << "\n" << told;
}

struct SyncHistoryTest : testing::TestWithParam<uint64_t> {};

TEST_P(SyncHistoryTest, EndsInAgreement) {
  History history(GetParam());
  history.run();
  history.TearDown();
}

TEST(SyncHistoriesTest, SendTheSameRequestsForOneSeed) {
  std::string requests[2];
  for (std::string& sent : requests) {
    History history(3);
    history.world.network().fate = [&](const HttpRequest& request) {
      sent += request.method + " " + request.url + "\n";
      return sim::Network::Fate::arrives;
    };
    history.run();
    history.TearDown();
  }
  EXPECT_FALSE(requests[0].empty());
  EXPECT_TRUE(requests[0] == requests[1]);
}

INSTANTIATE_TEST_SUITE_P(Seeds, SyncHistoryTest,
                         testing::Range(seeds(20).front(), seeds(20).back() + 1));

}  // namespace
}  // namespace talvo
