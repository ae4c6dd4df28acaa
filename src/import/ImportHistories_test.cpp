// Random histories of imports into two libraries. Meanwhile, files on the memory card appear,
// change and disappear, the disk fails or is full, the app is paused, quit and killed, and another
// member of the libraries signs in. Whatever happens, each library has every picture only once and
// complete, everything that was reported as imported, and no file without a photo. Each item is
// reported once, and each import ends. When nothing disturbs the app any longer, a library has all
// shots that the camera delivered, whoever took them, and an import brings everything that is on
// the card.

#include <filesystem>
#include <fstream>
#include <set>

#include "catalog/CatalogFixture.h"
#include "documents/AssetFields.h"
#include "images/PicturesFixture.h"
#include "import/ImportMessages.h"
#include "import/ImportModules.h"
#include "platform/HxPlatformInfo.h"
#include "platform/PhotoLibrary.h"
#include "runtime/cache/LkDataCache.h"
#include "testing/OwnFolder.h"
#include "testing/Seeds.h"
#include "util/HxDigest.h"
#include "util/LkData.h"

namespace talvo {
namespace {

using namespace ImportMessages;
namespace fs = std::filesystem;

struct Picture {
  std::string bytes;
  std::string digest;
};
/// The first 12 pictures may be files on the card. The others are only in the camera's memory.
constexpr size_t kOnCard = 12;
const std::vector<Picture>& allPictures() {
  static const std::vector<Picture> all = [] {
    std::vector<Picture> made;
    for (size_t i = 0; i < kOnCard + 4; i++) {
      const std::string bytes = pictures::pngOf(pictures::flag({static_cast<int>(41 + i), 40}));
      made.push_back({bytes, HxDigest::digest(bytes, "SHA256").hex});
    }
    return made;
  }();
  return all;
}

class ImportHistory {
  /// Runs `work` on the app's main thread.
  auto in(const auto& work) {
    Universe::Entered inside(process->main());
    return work();
  }

 public:
  ImportHistory(uint64_t seed, std::string& told) : world(seed), told(told) {
    told.clear();
    fs::create_directories(card);
    start();
  }
  void run(int steps) {
    for (int i = 0; i < steps && !testing::Test::HasFailure(); i++) {
      act();
      const size_t few = size_t{1} << pick(12);
      for (size_t left = pick(few); left > 0 && world.step();) left--;
    }
    tell("settle");
    process->disk().faults = {};
    in([&] { worker->requestP(resumeImport())->runUntilDone(); });
    world.runFor(60);
    hasSignedOut = false;
    check();
    endsWithAll();
    quit();
    if (testing::Test::HasFailure()) tell(world.consoles());
  }

 private:
  size_t pick(size_t count) { return world.random()() % count; }
  void tell(const std::string& line) { told += "\n" + line; }

  void start() {
    process = &world.startProcess("phone");
    process->process().shared<LogDefaults>().level = Log::Level::ERROR;
    CatalogFixture::addModulesTo(*process);
    ImportModules::addTo(process->process().modules());
    auto phone = std::make_shared<HxPlatformInfo>();
    phone->isPhone = true;
    process->process().provide<HxPlatformInfo>(phone);
    process->process().provide(std::make_shared<PhotoLibrary>(PhotoLibrary{card}));
    in([&] { open(); });
    world.runFor(1);
  }
  void open() {
    process->disk().faults = {};
    LkPrefs::set("HxZuPurgeSettings_minimumSpaceOverride", 0.01);
    user = signIn(cloud, *person);
    for (const std::string& id : ids) catalogs.push_back(make<ZuCatalogService>(id, user));
    worker = make<HxWorkerThread>(kWorker);
    status = worker->requestE(getStatusCallback());
    status->onDataE(
        [this](std::string name, Value path, Value record) { hear(name, path.toText(), record); });
  }
  void hear(const std::string& name, const std::string& path, const Value& record) {
    if (name.ends_with("QueueEntries") || name == "importStarted") return;
    if (name == "complete" || name == "canceled") {
      const Table counts = record.table();
      std::string text = name;
      for (const char* key : {"success", "duplicate", "error", "total"})
        text += " " + counts[key].toText();
      tell("    " + text);
      if (counts["total"].number() == 0) return;
      // Imports that end with a sign-out skip the remaining items.
      if (hasSignedOut) return reported.clear();
      if (counts["success"] != reported["imported"] ||
          counts["duplicate"] != reported["duplicate"] || counts["error"] != reported["failed"])
        ADD_FAILURE() << "reported " << reported["imported"] << " " << reported["duplicate"] << " "
                      << reported["failed"];
      const double sum =
          counts["success"].number() + counts["duplicate"].number() + counts["error"].number();
      if (name == "complete" && !isAutomatic && !hasCanceled && sum != counts["total"].number())
        ADD_FAILURE() << "some weren't reported";
      reported.clear();
      hasCanceled = false;
      return;
    }
    tell("    " + name + " " + fs::path(path).filename().string());
    reported[name.starts_with("failed") ? "failed" : name]++;
    hasCanceled = hasCanceled || name == "failedLowDiskSpace";
    if (name == "imported") imported++;
  }
  void drop() {
    in([&] {
      requests.clear();
      status->close();
      status = nullptr;
      worker = nullptr;
      catalogs.clear();
      user = nullptr;
    });
    reported.clear();
    isAutomatic = !shots.empty();  // kept shots are imported again
    hasSignedOut = false;
  }
  void quit() {
    tell("quit");
    in([&] {
      worker->close();
      for (auto& catalog : catalogs) catalog->close();
      user->close();
    });
    drop();
    EXPECT_THAT(process->end(), testing::IsEmpty()) << "still alive";
  }
  void restart() {
    quit();
    start();
  }
  void signOutAndIn() { signOutAndIn(people[pick(2)]); }
  void signOutAndIn(const cloud::User& next) {
    tell(&next == &people[0] ? "sign out, then Ada in" : "sign out, then Ben in");
    hasSignedOut = true;
    in([] { ZuAccountService::setCurrentUser({}); });
    for (size_t left = pick(100); left > 0; left--) world.step();
    drop();
    hasSignedOut = true;
    person = &next;
    in([&] { open(); });
  }
  void kill() {
    tell("kill");
    process->disk().faults = {.worksFor = 0};
    drop();
    process->kill();
    process->disk().faults = {};
    wasKilled = true;
  }

  void changeCard() {
    const std::string path = card + "/" + std::to_string(pick(10)) + ".png";
    const size_t what = pick(kOnCard + 3);
    if (what < 2) {
      tell("delete " + path.substr(card.size() + 1));
      fs::remove(path);
      return;
    }
    // The file is replaced as a whole, as cameras and computers do it.
    const bool isBroken = what == 2;
    tell("write " + path.substr(card.size() + 1) + " " +
         (isBroken ? "no picture" : std::to_string(what - 3)));
    std::ofstream(path + ".new", std::ios::binary)
        << (isBroken ? "no picture" : allPictures()[what - 3].bytes);
    fs::rename(path + ".new", path);
  }
  void request(const std::string& what, const auto& message) {
    tell(what);
    in([&] {
      requests.push_back(worker->requestP(message));
      requests.back()->runUntilDone();
    });
  }
  void act() {
    const std::string id = ids[pick(2)];
    const std::string into = " into " + id.substr(31);
    const std::string path = card + "/" + std::to_string(pick(10)) + ".png";
    switch (pick(24)) {
      case 0:
      case 1:
      case 2:
      case 3:
        return request("import all" + into, importFolder(id, person->id, card, {}));
      case 4:
      case 5:
        return request("import " + path.substr(card.size() + 1) + into,
                       importFile(id, person->id, path, {}, {}));
      case 6: {
        // This also retries the shots that are still kept. Their errors may not be reported a
        // second time.
        isAutomatic = isAutomatic || !shots.empty();
        const size_t shot = kOnCard + pick(allPictures().size() - kOnCard);
        takers[allPictures()[shot].digest].insert(person->id);
        request(
            "import shot " + std::to_string(shot) + into,
            importData(id, person->id, in([&] { return LkData::make(allPictures()[shot].bytes); }),
                       {}, {}, true, {}));
        // In some cases the app restarts, or the user signs out, right after the request. The shot
        // is kept nevertheless.
        if (const size_t next = pick(4); next < 2) {
          process->disk().faults = {};
          shots[id].insert(allPictures()[shot].digest);
          if (next == 0) return restart();
          signOutAndIn();
          return waitForWorker();  // a kill could come before the worker has taken it
        }
        // Otherwise, the shot is kept unless the disk refuses it.
        waitForWorker();
        const AnyPromise& taken = requests.back();
        if (taken->isResolved() && taken->outcome().isError()) return tell("    refused");
        shots[id].insert(allPictures()[shot].digest);
        return;
      }
      case 7:
        isAutomatic = true;
        return request("import new ones" + into, autoImport(id, person->id));
      case 8:
        hasCanceled = true;
        return request("cancel all", cancelAllImportRequests({}));
      case 9:
        hasCanceled = true;
        return request("cancel" + into, cancelAllImportRequests(id));
      case 10:
        return request("pause", pauseImport());
      case 11:
      case 12:
        return request("resume", resumeImport());
      case 13:
        process->disk().faults = {.worksFor = pick(400), .failsFor = 1};
        return tell("disk fails");
      case 14:
        process->disk().faults = {.room = pick(200000)};
        return tell("disk gets full");
      case 15:
        process->disk().faults = {};
        return tell("disk is well");
      case 16:
        return restart();
      case 17:
        kill();
        return start();
      case 18:
        return signOutAndIn();
      default:
        changeCard();
    }
  }

  /// Waits until the worker has received all previous requests. It has when it answers another one.
  void waitForWorker() {
    in([&] { dataOf(worker->requestP(shouldPrintImportMetricsP("", 0))); });
  }
  /// Waits for a promise of the app's main thread, and returns its first value.
  Value dataOf(const auto& promise) {
    promise->runUntilDone();
    EXPECT_TRUE(world.runUntil([&] { return promise->isResolved(); }, 100));
    EXPECT_TRUE(promise->outcome().isData()) << promise->outcome().toText();
    return promise->outcome()[0];
  }

  /// Returns the digests of a library's photos. Expects that all photos are complete.
  std::multiset<std::string> photosIn(size_t number) {
    return in([&] {
      Catalog& catalog = *catalogs[number];
      std::multiset<std::string> digests;
      std::set<std::string> files;
      for (Row row : Parameter<Rows>::read(
               dataOf(catalog.indexStore().queryP("SELECT docId, sha256 FROM importSource")))) {
        const Table photo = dataOf(catalog.docStore().docValueOnceP("asset", row.text(0))).table();
        using namespace AssetFields;
        const std::string path(originalFilePath.in(photo).value_or(""));
        digests.emplace(row.text(1));
        if (auto shot = takers.find(std::string(row.text(1))); shot != takers.end())
          EXPECT_TRUE(shot->second.contains(std::string(*importedBy.in(photo)))) << "not the taker";
        files.insert(path);
        EXPECT_TRUE(fs::exists(path) && HxDigest::digestFile(path, "SHA256").hex == row.text(1))
            << path;
        for (const auto& picture : {&thumbnail, &thumbnail2x, &preview}) {
          auto cache = catalog.docStore().dataCache();
          EXPECT_TRUE(
              dataOf(cache->getP(std::string(*picture->md5.in(photo)))).template as<DataBlob>())
              << path;
        }
      }
      for (const auto& entry :
           fs::recursive_directory_iterator(catalog.originalsFolderDocuments())) {
        if (!entry.is_regular_file() || files.contains(entry.path())) continue;
        EXPECT_TRUE(wasKilled) << entry.path() << " belongs to no photo";
      }
      return digests;
    });
  }
  void check() {
    size_t photos = 0;
    for (size_t i = 0; i < 2; i++) {
      const auto found = photosIn(i);
      photos += found.size();
      EXPECT_EQ(found.size(), std::set(found.begin(), found.end()).size()) << "imported twice";
    }
    EXPECT_GE(photos, imported) << "lost";
    in([&] {
      for (const AnyPromise& asked : requests) EXPECT_TRUE(asked->isResolved()) << "has no end";
    });
  }
  /// Expects that everything gets imported when nothing disturbs the import.
  void endsWithAll() {
    std::set<std::string> onCard;
    for (const auto& entry : fs::directory_iterator(card)) {
      const std::string bytes = pictures::fileAt(entry.path());
      if (bytes != "no picture") onCard.insert(HxDigest::digest(bytes, "SHA256").hex);
    }
    restart();
    for (const cloud::User& each : people) {  // whose shots may wait
      signOutAndIn(each);
      world.runFor(20);
    }
    for (size_t i = 0; i < 2; i++) {
      request("import all into " + ids[i].substr(31), importFolder(ids[i], person->id, card, {}));
      world.runFor(20);
      const auto found = photosIn(i);
      for (const std::string& digest : shots[ids[i]])
        EXPECT_TRUE(found.contains(digest)) << "handed over, but not imported";
      for (const std::string& digest : onCard)
        EXPECT_TRUE(found.contains(digest)) << "on the card, but not imported";
    }
    check();
  }

  sim::World world;
  std::string& told;
  cloud::SimulatedService cloud{world};
  const cloud::User people[2] = {cloud.signUp("ada@example.com"), cloud.signUp("ben@example.com")};
  const cloud::User* person = &people[0];  // who is signed in
  const std::string ids[2] = {std::string(31, '0') + "1", std::string(31, '0') + "2"};
  sim::SimulatedProcess* process = nullptr;
  /// The card isn't on the phone's simulated disk, and has none of its faults.
  const OwnFolder own{(fs::temp_directory_path() / "card-XXXXXX").string()};
  const std::string card = own.path + "/card";

  Ref<ZuUser> user;
  std::vector<Ref<ZuCatalogService>> catalogs;
  Ref<HxWorkerThread> worker;
  Event status;
  std::vector<AnyPromise> requests;
  std::map<std::string, std::set<std::string>> shots;   // by library: the digests of its shots
  std::map<std::string, std::set<std::string>> takers;  // by digest: the users who took the shot
  std::map<std::string, double> reported;               // since the last completion
  size_t imported = 0;                                  // as reported, in all
  bool isAutomatic = false;
  bool hasSignedOut = false;
  bool hasCanceled = false;  // since the last completion: not every item is reported
  bool wasKilled = false;
};

TEST(ImportHistories, NothingIsLostOrImportedTwiceOrLeftBehind) {
  std::string told;
  runSeeds(8, told, [&](uint64_t seed) { ImportHistory(seed, told).run(60); });
}

}  // namespace
}  // namespace talvo
