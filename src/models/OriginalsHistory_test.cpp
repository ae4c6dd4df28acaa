// The pictures of two people on four devices, one of which they share: imported from cards that are
// wiped once the app has them, taken with the app's camera, copied, deleted and purged, while
// networks, disks, devices and the service fail, databases are damaged, and devices move their
// folders, go back to their backups, or begin anew with the backup of another device. No screen
// ever shows the picture of another photo. In the end each photo that nobody has deleted is on
// every device once, with its own original; also when those have purged all that they may. No
// deleted photo has come back.
//
// In every third history the service goes back to its backups, too. Then the devices don't agree in
// the end, but each original is still on one of them or on the service.
//
// A seed that fails tells its steps: TEST_SEEDS=7 build/dev/models_test
// --gtest_filter='OriginalsHistory*'

#include <filesystem>
#include <fstream>

#include "catalog/ZuCatDeletion.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "catalog/ZuFilePaths.h"
#include "core/LkTableUtils.h"
#include "media/HxZuRenditionServer.h"
#include "media/ZuCatOriginals.h"
#include "models/AppFixture.h"
#include "models/PhotoChanges.h"
#include "testing/OwnFolder.h"
#include "testing/Seeds.h"
#include "transfers/WompaMessages.h"
#include "util/LkDirectoryEnumerator.h"

namespace talvo {
namespace {

namespace fs = std::filesystem;

struct OriginalsHistory : AppFixture {
  OriginalsHistory(uint64_t seed, std::string& told)
      : AppFixture(seed), losesOnService(seed % 3 == 0), random(seed), told(told) {
    told.clear();
    letIn(ben, "ben@example.com");
    for (const auto& [name, user] :
         {std::pair("phone", &ann), {"laptop", &ann}, {"tablet", &ann}, {"ben's phone", &ben}}) {
      people.push_back(std::make_unique<Person>(*this, name, *user));
      listen(*people.back());
    }
  }
  void TestBody() override {}

  struct Person {
    Person(OriginalsHistory& history, const char* name, const cloud::User& user)
        : app(history, name, user) {}
    App app;
    Event status;  // of its imports
    std::vector<HxZuRenditionServer::Picture> pictures;
    /// The digests of the originals on the device since its user has wanted to keep all.
    std::optional<std::set<std::string>> kept;
    /// The digests of the shots that were taken with it.
    std::set<std::string> shots;

    /// Before the app ends, or somebody else signs in.
    void closeAll() {
      app.device.in([&] {
        status->close();
        status = nullptr;
        for (const auto& picture : std::exchange(pictures, {})) picture->close();
      });
      app.closeAll();
    }
  };

  /// Whether the service goes back to its backups in this history.
  const bool losesOnService;
  std::mt19937_64 random;
  std::string& told;
  size_t pick(size_t count) { return random() % count; }
  const double begun = world.now();
  int acts = 0;
  void tell(const std::string& line) {
    told += "\n" + std::to_string(acts) + " " + std::to_string(world.now() - begun) + " " + line;
  }
  cloud::User ben = cloud.signUp("ben@example.com", "secret", "Ben", "Example");
  std::vector<std::unique_ptr<Person>> people;

  /// The pictures, by their digests: each has a width of its own.
  std::map<std::string, int> widths;
  /// Those that the app has said it has. Nobody else has them any more.
  std::set<std::string> taken;
  /// Those of photos that somebody has deleted, or tried to.
  std::set<std::string> deleted;
  /// The ids of the deleted photos, by digest.
  std::multimap<std::string, std::string> deletions;
  std::string lastDeleted;
  /// How often the picture had been deleted when its import began, by the path on the card. Only if
  /// the service knew of all these deletions: a later one also deletes what was imported again.
  std::map<std::string, size_t> importedAgain;
  /// The highest number of photos that there may be of each picture: how often people have
  /// imported, taken or copied it, and how often a device may have had to import it again.
  std::map<std::string, int> most;
  /// The digests of the photos that were deleted after the service had them, by id.
  std::map<std::string, std::string> deletedAfterUpload;
  /// Those that only a device may have had when it went back to a backup.
  std::set<std::string> gone;

  /// As screens show it.
  std::string pictureOf(const std::string& digest) {
    return "picture " + std::to_string(widths[digest]) + " × 120";
  }
  std::string anyPicture() {
    int width = 100 + (pick(4) == 0 ? static_cast<int>(pick(size_t(acts) + 1)) : acts);
    if (!lastDeleted.empty() && pick(4) == 0) width = widths[lastDeleted];
    std::string bytes = pictures::pngOf(pictures::flag({width, 120}));
    widths[digestOf(bytes)] = width;
    return bytes;
  }
  static std::string digestOf(const std::string& bytes) {
    return HxDigest::digest(bytes, "SHA256").hex;
  }

  // What people do.

  void listen(Person& person) {
    person.app.device.in([&] {
      person.status =
          TalZuImportService::importWorker().requestE(ImportMessages::getStatusCallback());
      person.status->onDataE([this](const std::string& what, const Value& path) {
        if (!path.isText() || (what != "imported" && what != "duplicate")) return;
        // Its user wipes the card.
        const std::string card = path.toText();
        if (card.find("/card/") == card.npos || !LkFileUtils::exists(card)) return;
        const std::string digest = HxDigest::digestFile(card, "SHA256").hex;
        tell("  " + what + " " + std::to_string(widths[digest]));
        if (!LkFileUtils::remove(card).isData()) return;
        taken.insert(digest);
        // Unless somebody has deleted it since the import began, it has to stay.
        if (auto after = importedAgain.find(card);
            after != importedAgain.end() && after->second == deletions.count(digest))
          deleted.erase(digest);
      });
    });
  }
  void importFromCard(Person& person) {
    const std::string bytes = anyPicture();
    const std::string path = person.app.device.process->disk().root() + "/card/" +
                             std::to_string(acts) + "/IMG_" + std::to_string(pick(2)) + ".PNG";
    tell("imports " + std::to_string(widths[digestOf(bytes)]));
    most[digestOf(bytes)]++;
    const Table onService = cloud.contentsOf(catalogId);
    const auto [first, end] = deletions.equal_range(digestOf(bytes));
    if (std::all_of(first, end, [&](auto& entry) { return onService[entry.second].isAbsent(); }))
      importedAgain[path] = deletions.count(digestOf(bytes));
    if (!LkFileUtils::mkdir(LkPathUtils::parent(path)).isData() ||
        !LkFileUtils::replaceFile(path, bytes).isData())
      return;
    request(ImportMessages::importFile(catalogId, person.app.device.owner().id, path, {}, {}));
  }
  /// Makes the photo's files seem to have been used at another time. Those that were used least
  /// lately are deleted first when the disk gets full.
  void age(Catalog& catalog, const std::string& id) {
    ZuCatPhotoInfo::photoInfoP(catalog, id)
        ->mapDataP([catalog = Ref(&catalog), id, epoch = 1 + pick(4)](const Table& photo) {
          Table records;
          for (const char* name : {"preview", "original"})
            if (!LkTableUtils::derefOpt(photo, "_localOnly", name).isAbsent())
              records.set(name, Table{{"epoch", epoch}});
          return catalog->docStore().editP(Document::kAsset, id, {{"_localOnly", records}});
        })
        ->runUntilDone();
  }
  void request(const auto& message) {
    TalZuImportService::importWorker().requestP(message)->runUntilDone();
  }
  void takeShot(Person& person) {
    const std::string bytes = anyPicture(), digest = digestOf(bytes);
    tell("takes a shot " + std::to_string(widths[digest]));
    most[digest]++;
    person.shots.insert(digest);
    TalZuImportService::importWorker()
        .requestP(ImportMessages::importData(catalogId, person.app.device.owner().id,
                                             LkData::make(bytes), "IMG_0.PNG", {}, true, {}))
        ->observeP([this, digest](const Outcome& outcome) {
          if (outcome.isData()) taken.insert(digest);
        })
        ->runUntilDone();
  }
  void show(Person& person, const std::string& id, const std::string& digest) {
    HxZuRenditionServer& server = HxZuRenditionServer::of(*person.app.device.catalog);
    person.pictures.push_back(pick(2) == 0 ? server.previewB(id) : server.thumbnailB(id));
    person.pictures.back()->onDataB([this, digest](const Value& picture) {
      if (!picture.isAbsent()) EXPECT_EQ(picture.toText(), pictureOf(digest));
    });
  }
  void copy(Catalog& catalog, const std::string& photo) {
    PhotoChanges::copyP(catalog, photo, {})
        ->mapDataP([catalog = Ref(&catalog)](const std::string& id) {
          return ZuCatPhotoInfo::photoInfoP(*catalog, id);
        })
        ->observeP([this, number = acts](const Outcome& copied) {
          const Table photo = copied[0].tableOrEmpty();
          tell("  copy of step " + std::to_string(number) + ": " + std::string(copied.status()) +
               " " + std::string(Document::idOf(photo)));
          if (!AssetFields::originalFilePath.in(photo)) copiedThere.emplace(Document::idOf(photo));
        })
        ->runUntilDone();
  }
  /// Copies whose original is only on the service: it is lost when others have deleted the photo,
  /// even if somebody imports the same picture again as a new photo.
  std::set<std::string> copiedThere;
  /// As the system does it when it needs room.
  void clearCaches() {
    LkDirectoryEnumerator files(ZuFilePaths::getStandardOriginalFolderCachesPath(catalogId));
    while (auto path = files.nextFile())
      if (pick(2) == 0) (void)LkFileUtils::remove(*path);
    if (losesOnService) forgetWhatNobodyHas();
  }

  /// The ids of the photos that it has, each with a blank and the digest; none if its disk fails.
  std::vector<std::string> photosOn(Device& device) {
    return device.in([&] {
      const auto answer = device.catalog->shared()->indexStore().queryP(
          "SELECT docId || ' ' || sha256 FROM importSource");
      answer->runUntilDone();
      std::vector<std::string> photos;
      if (world.runUntil([&] { return answer->isResolved(); }, 100) && answer->outcome().isData())
        for (Row row : Parameter<Rows>::read(answer->outcome()[0]))
          photos.push_back(row.value(0).toText());
      return photos;
    });
  }

  void act(Person& person) {
    Device& device = person.app.device;
    const std::vector<std::string> photos = photosOn(device);
    const std::string photo = photos.empty() ? "" : photos[pick(photos.size())];
    const std::string id = photo.substr(0, 32);
    const std::string digest = photo.empty() ? "" : photo.substr(33);
    const std::string what = photo.empty() ? "" : std::to_string(widths[digest]) + " " + id;
    const size_t kind = photo.empty() ? 0 : pick(28);
    device.in([&] {
      if (kind < 7) {
        importFromCard(person);
      } else if (kind < 9) {
        takeShot(person);
      } else if (kind < 12) {
        tell("copies " + what);
        most[digest]++;
        copy(*device.catalog, id);
      } else if (kind < 15) {
        tell("deletes " + what);
        deleted.insert(digest);
        deletions.emplace(digest, id);
        lastDeleted = digest;
        if (!cloud.contentsOf(catalogId)[id].isAbsent()) deletedAfterUpload.emplace(id, digest);
        ZuCatDeletion::deletePhotoP(*device.catalog, id);
      } else if (kind < 18) {
        tell("purges");
        purge();
      } else if (kind < 19) {
        tell("clears caches");
        clearCaches();
        person.kept.reset();
      } else if (kind < 21) {
        tell("opens " + what);
        show(person, id, digest);
        ZuCatOriginals::originalDataPathP(*device.catalog, id).pathP->runUntilDone();
      } else if (kind < 25) {
        tell("last used " + what + " at another time");
        age(*device.catalog, id);
      } else {
        const bool isOn = pick(2) == 0;
        tell(isOn ? "wants all originals" : "wants no originals");
        wantOriginals(device, isOn);
        person.kept.reset();
      }
    });
  }
  void purge() {
    Catalog::wompa().requestP(WompaMessages::purgeAllEligible(catalogId))->runUntilDone();
  }
  void wantOriginals(Device& device, bool isOn) {
    using namespace WompaMessages;
    Catalog::wompa()
        .requestP(isOn ? startOriginalsAgent(catalogId, device.owner().id)
                       : stopOriginalsAgent(catalogId))
        ->runUntilDone();
    LkPrefs::set("DownloadOriginals", isOn);
  }

  /// Called after a restore of the service, or after the system has deleted files: nobody can bring
  /// back what is neither on a device nor on the service any more.
  void forgetWhatNobodyHas() {
    const std::set<std::string> left = allOriginals();
    for (const std::string& digest : taken)
      if (!left.contains(digest)) gone.insert(digest);
  }
  /// The digests of the originals on all devices and on the service.
  std::set<std::string> allOriginals() {
    std::set<std::string> digests;
    for (auto [id, document] : cloud.contentsOf(catalogId))
      digests.insert(LkTableUtils::derefOpt(document, "files", "/rels/master").toText());
    for (auto& person : people) digests.merge(originalsOn(*person));
    return digests;
  }
  static std::set<std::string> originalsOn(Person& person) {
    return originalsIn(person.app.device.process->disk().root());
  }
  static std::set<std::string> originalsIn(const std::string& folder) {
    std::set<std::string> digests;
    for (const auto& entry : fs::recursive_directory_iterator(folder)) {
      const std::string path = entry.path().string();
      if (path.ends_with(".PNG") && path.find("/card/") == path.npos)
        digests.insert(HxDigest::digestFile(path, "SHA256").hex);
    }
    return digests;
  }
  /// No original leaves a device whose user wants to keep all of them, unless somebody has deleted
  /// the photo. If the picture was imported again since, the new photo's original comes later.
  void checkKept(Person& person) {
    if (!person.app.device.in([] { return LkPrefs::get("DownloadOriginals") == true; }))
      return person.kept.reset();
    std::set<std::string> here = originalsOn(person);
    for (const std::string& digest : person.kept.value_or(std::set<std::string>()))
      EXPECT_TRUE(here.contains(digest) || deletions.contains(digest))
          << "the " << person.app.name << " should have kept " << widths[digest];
    person.kept = std::move(here);
  }
  void checkOriginals(const char* when) {
    const std::set<std::string> left = allOriginals();
    for (const std::string& digest : taken)
      EXPECT_TRUE(left.contains(digest) || deleted.contains(digest) || gone.contains(digest))
          << "the only original of " << widths[digest] << " is lost" << when;
  }

  enum class Then : uint8_t { nothing, losesPower, isBackedUp, isRestored, isDamaged, isMoved };
  void restart(Person& person, Then then) {
    person.kept.reset();
    person.app.device.in([&] {
      person.status = nullptr;
      person.pictures.clear();
      person.app.models().clear();
    });
    person.app.device.kill();
    sim::Disk& disk = person.app.device.process->disk();
    if (then != Then::nothing) disk.losePower();
    // A new phone often begins with the backup of another device, which stays in use.
    const bool isNew = then == Then::isRestored && &person == people[0].get() && pick(2) == 0;
    Person& source = isNew ? *people[1] : person;
    const fs::path backup = backups.path + "/" + source.app.name;
    if (then == Then::isBackedUp) {
      fs::remove_all(backup);
      fs::copy(disk.root(), backup, fs::copy_options::recursive);
    } else if (then == Then::isRestored && fs::exists(backup)) {
      forgetWhatIsOnlyOnDevices();
      // Shots that had to wait for room on the disk may be in the backup, and are imported again.
      for (const std::string& digest : source.shots) most[digest]++;
      for (const auto& entry : fs::directory_iterator(disk.root())) fs::remove_all(entry);
      // Other files there are only for the simulation of a power failure.
      for (const auto& entry : fs::directory_iterator(backup))
        if (entry.path().filename().string().starts_with("home"))
          fs::copy(entry, homeOf(disk), fs::copy_options::recursive);
    } else if (then == Then::isDamaged) {
      damage(disk, backup);
      // The service had those among the caches, but may have lost them.
      if (losesOnService) gone.merge(originalsIn(disk.folders().paths.at("spindaraCaches")));
      // Nobody knows which of these were deleted elsewhere, if their documents are lost.
      for (const std::string& digest : originalsIn(disk.folders().paths.at("spindaraDocuments")))
        most[digest]++;
    } else if (then == Then::isMoved) {
      disk.moveHome();
    }
    person.app.device.start();
    person.app.startAnew();
    listen(person);
  }
  static std::string homeOf(const sim::Disk& disk) {
    const std::string& documents = disk.folders().paths.at("spindaraDocuments");
    return documents.substr(0, documents.find('/', disk.root().size() + 1));
  }
  /// Damages one of the library's databases.
  void damage(const sim::Disk& disk, const fs::path& backup) {
    const std::string folder =
        disk.folders().paths.at("spindaraDocuments") + "/" + catalogId + "/Catalog.zucat/";
    const std::string path = folder + std::array{"database", "database", "index"}[pick(3)];
    if (!fs::exists(path)) return;
    constexpr uint64_t kPage = 4096;
    const uint64_t at = pick(fs::file_size(path) / kPage + 1) * kPage;
    const size_t kind = pick(5);
    tell("  " + path.substr(folder.size()) + " " + std::to_string(kind) + " " + std::to_string(at));
    if (kind == 0) {
      for (const char* ending : {"", "-wal", "-shm"}) fs::remove(path + ending);
    } else if (kind == 1) {
      fs::resize_file(path, at + pick(kPage));
    } else if (kind == 2 && fs::exists(backup)) {
      // A backup is copied over the newer files. It may replace the only original of a newer photo.
      const std::set<std::string> before = allOriginals();
      for (const auto& entry : fs::directory_iterator(backup))
        if (entry.path().filename().string().starts_with("home"))
          fs::copy(entry, homeOf(disk),
                   fs::copy_options::recursive | fs::copy_options::overwrite_existing);
      std::ranges::set_difference(before, allOriginals(), std::inserter(gone, gone.end()));
    } else {
      std::fstream file(path, std::ios::in | std::ios::out);
      file.seekp(static_cast<std::streamoff>(at));
      file << std::string(kPage * (1 + pick(3)), kind == 3 ? 'x' : '\0');
    }
  }
  /// Whoever goes back to a backup may lose what came since, unless the service has all of it.
  void forgetWhatIsOnlyOnDevices() {
    std::set<std::string> sent;
    for (auto [id, asset] : cloud.contentsOf(catalogId)) {
      if (asset.table()["type"] != Document::kAsset) continue;
      const Table files = asset.table()["files"].tableOrEmpty();
      const Table payload = asset.table()["payload"].table();
      const std::string digest(*AssetFields::sha256.in(payload));
      const bool isWhole =
          !files["/rels/master"].isAbsent() && !files["/rels/rendition_type/144h"].isAbsent();
      (isWhole ? sent : gone).insert(digest);
    }
    for (const auto& [digest, width] : widths)
      if (!sent.contains(digest)) gone.insert(digest);
  }
  const OwnFolder backups{(fs::temp_directory_path() / "backups-XXXXXX").string()};

  void handOverTablet() {
    Person& tablet = *people[2];
    tablet.kept.reset();
    tablet.closeAll();
    const bool isAnns = tablet.app.device.owner().id == ann.id;
    tablet.app.device.handTo(isAnns ? ben : ann, static_cast<double>(pick(3)));
    tablet.app.startAnew();
    listen(tablet);
  }
  void failSomehow() {
    cloud::Fault fault{.method = std::array{"*", "PUT", "GET"}[pick(3)],
                       .path = std::array{"*", "*/master", "*/assets/*"}[pick(3)],
                       .times = 1 + pick(20)};
    const size_t which = pick(4);
    if (which == 0) {
      fault.losesAnswer = true;
    } else if (which == 1) {
      fault.losesRequest = true;
    } else {
      fault.answer = HttpResponse{.status = which == 2 ? 500 : 404,
                                  .headers = {{"Content-Type", "text/html"}},
                                  .body = std::string("<html>")};
    }
    tell("the service fails with " + std::to_string(which) + " at " + fault.method + fault.path);
    cloud.faults().add(fault);
  }
  void step() {
    acts++;
    Person& person = *people[pick(people.size())];
    auto& process = *person.app.device.process;
    told += "\n" + person.app.name + ":";
    const size_t kind = pick(100);
    if (kind < 8) {
      const char* way = std::array{"wifi", "wifi", "unreachable"}[pick(3)];
      tell(way);
      process.reachability().set(way);
    } else if (kind < 14) {
      tell("a disk that is full, or not");
      constexpr uint64_t kGibibyte = 1 << 30;  // enough, but files are purged
      process.disk().faults.room =
          std::array{sim::Disk::kEndless, kGibibyte, uint64_t{pick(200000)}}[pick(3)];
    } else if (kind < 18) {
      const size_t then = pick(6);
      tell(std::array{"killed", "loses power", "is backed up", "is restored", "is damaged",
                      "is moved"}[then]);
      restart(person, Then(then));
    } else if (kind < 20) {
      tell("somebody else gets the tablet");
      handOverTablet();
    } else if (kind < 24) {
      failSomehow();
    } else if (kind < 28 && losesOnService) {
      const bool isBackup = pick(2) == 0;
      tell(isBackup ? "the service is backed up" : "the service is restored");
      isBackup ? backUpService() : restoreService();
      forgetWhatNobodyHas();
    } else {
      act(person);
    }
    world.runFor(std::array{0.0, 0.05, 1.0, 10.0, 60.0}[pick(5)]);
    for (auto& each : people) checkKept(*each);
  }

  // In the end.

  /// No photo comes back that somebody has deleted, and none is there twice.
  void checkNumbers(const std::vector<std::string>& photos, const std::string& where) {
    std::map<std::string, int> left = most;
    const Table onService = cloud.contentsOf(catalogId);
    for (const auto& [id, digest] : deletedAfterUpload)
      if (onService[id].isAbsent()) left[digest]--;
    for (const std::string& photo : photos) {
      const std::string id = photo.substr(0, 32), digest = photo.substr(33);
      EXPECT_FALSE(deletedAfterUpload.contains(id) && onService[id].isAbsent())
          << widths[digest] << " " << id << " was deleted, and is still there" << where;
      EXPECT_GT(left[digest]--, 0) << widths[digest] << " " << id << " is there too often" << where;
    }
  }
  void check(Person& person, const char* when) {
    Device& device = person.app.device;
    const std::string where = " on the " + person.app.name + when;
    std::set<std::string> there;
    const std::vector<std::string> photos = photosOn(device);
    checkNumbers(photos, where);
    // One photo's deletion mustn't take the original of another.
    EXPECT_THAT(
        device.column("SELECT md5 FROM cacheReferences WHERE renditionName == 'original' AND "
                      "md5 != 'missing' GROUP BY md5 HAVING count( * ) > 1"),
        testing::IsEmpty())
        << "two photos share a file" << where;
    for (const std::string& photo : photos) {
      const std::string id = photo.substr(0, 32), digest = photo.substr(33);
      const std::string what = std::to_string(widths[digest]) + " " + id;
      there.insert(digest);
      if (gone.contains(digest) || (copiedThere.contains(id) && deletions.contains(digest)))
        continue;
      const std::string answer =
          device.outcomeOf([&] { return ZuCatOriginals::originalDataP(*device.catalog, id); });
      const std::string found = digestOf(answer.substr(std::string_view("data, ").size()));
      EXPECT_TRUE(found == digest)
          << "the original of " << what << where << " is "
          << (widths.contains(found) ? std::to_string(widths[found]) : answer.substr(0, 80));
      HxZuRenditionServer::Picture preview =
          device.in([&] { return HxZuRenditionServer::of(*device.catalog).previewB(id); });
      auto shown = [&] {
        return preview->isErrorNow() ? preview->errorNow() : preview->valueNow().toText();
      };
      device.in([&] { preview->runUntilDone(); });
      EXPECT_TRUE(world.runUntil([&] { return device.in(shown) == pictureOf(digest); }, 100))
          << what << " shows " << device.in(shown) << where;
      device.in([&] {
        preview->close();
        preview = {};
      });
    }
    for (const std::string& digest : taken)
      EXPECT_TRUE(there.contains(digest) || deleted.contains(digest) || gone.contains(digest))
          << widths[digest] << " was taken, and isn't there" << where;
  }
  void check(const char* when) {
    checkOriginals(when);
    if (losesOnService) return;
    for (auto& person : people) check(*person, when);
  }
  void run(int steps) {
    settle(10);
    if (losesOnService) backUpService();
    for (int i = 0; i < steps && !HasFailure(); i++) step();
    tell("all is well again");
    cloud.faults() = {};
    for (auto& person : people) {
      person->app.device.process->disk().faults = {};
      person->app.device.process->reachability().set("wifi");
    }
    // Shots that the disk had no room for wait until their user begins anew.
    for (auto& person : people) restart(*person, Then::nothing);
    settle(300);
    handOverTablet();
    settle(1200);
    check("");
    for (auto& person : people) person->app.device.in([&] { purge(); });
    settle(300);
    check(" after all was purged");
    for (auto& person : people) person->closeAll();
    if (HasFailure()) tell(world.consoles());
  }
};

TEST(OriginalsHistoryTest, EachPhotoKeepsItsOwn) {
  std::string told;
  runSeeds(1, told, [&](uint64_t seed) {
    OriginalsHistory history(seed, told);
    history.run(100);
    history.TearDown();
  });
}

}  // namespace
}  // namespace talvo
