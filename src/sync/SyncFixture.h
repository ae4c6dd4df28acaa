#pragma once

// Fixture for the tests of sync: users with their devices, and a simulated cloud service between
// them. The devices run the app's real code.
//
//   struct SyncTest : SyncFixture {};
//   TEST_F(SyncTest, ...) {
//     Device& phone = add("phone", ann);
//     phone.in([&] { ZuCatAlbums::createAlbumP(*phone.catalog, "Norway"); });
//     settle();

#include <filesystem>

#include "accounts/SignInFixture.h"
#include "accounts/ZuAccountService.h"
#include "accounts/ZuCatalogUrls.h"
#include "catalog/CatalogModules.h"
#include "catalog/ZuCatSyncStatus.h"
#include "catalog/ZuCatalogList.h"
#include "catalog/ZuCatalogService.h"
#include "catalog/ZuDevelopSession.h"
#include "documents/AssetFields.h"
#include "images/Jpeg.h"
#include "images/PicturesFixture.h"
#include "platform/PhotoLibrary.h"
#include "runtime/HxCapabilities.h"
#include "runtime/cache/LkDataCache.h"
#include "sync/SyncModules.h"
#include "testing/Documents.h"
#include "testing/Simulated.h"
#include "util/HxDigest.h"
#include "util/LkData.h"
#include "util/LkFileUtils.h"
#include "util/LkIdGenerator.h"
#include "util/LkPathUtils.h"

namespace talvo {

struct SyncFixture : testing::Test {
  /// A user's device that has Ann's library open and keeps it in sync.
  class Device {
   public:
    Device(SyncFixture& fixture, std::string name, const cloud::User& owner)
        : fixture_(fixture), name_(std::move(name)), owner_(&owner) {
      start();
    }

    /// Calls `work` as the device's main thread, and returns its result.
    auto in(const auto& work) {
      Universe::Entered inside(process->main());
      return work();
    }

    void start() {
      process = &fixture_.world.startProcess(name_);
      process->process().shared<LogDefaults>().level = Log::Level::ERROR;
      ModuleRegistry& modules = process->process().modules();
      addModulesForAccountsTo(modules);
      CatalogModules::addTo(modules);
      SyncModules::addTo(modules);
      fixture_.addMoreTo(modules);
      in([&] {
        // Every phone has a photo library; this one's is empty.
        const std::string photos =
            LkPathUtils::child(LkPathUtils::getStandardFilePath("caches"), "PhotoLibrary");
        (void)LkFileUtils::mkdir(photos);
        process->process().provide(std::make_shared<PhotoLibrary>(PhotoLibrary{photos}));
        if (fixture_.usesSlotStore) HxCapabilities::setCapability("ZuDocStore.disable", "yes");
        open();
      });
    }
    /// Signs in, opens the library, and starts to sync it.
    void open() {
      user = signIn(fixture_.cloud, *owner_);
      if (fixture_.usesSlotStore) {
        // With the slot store, sync doesn't bring the library's own data, such as its owner. These
        // lists of catalogs do.
        ZuCatalogList::catalogsP(*user)->runUntilDone();
        ZuCatalogList::sharedCatalogsP(*user)->runUntilDone();
      }
      catalog = make<ZuCatalogService>(fixture_.catalogId, user);
      ZuCatSyncStatus::setSyncEnabled(*catalog, true);
    }
    /// The user who is signed in.
    const cloud::User& owner() const { return *owner_; }
    /// Signs the user out, and `next` in after the given time.
    void handTo(const cloud::User& next, double seconds = 0) {
      in([&] { ZuAccountService::setCurrentUser({}); });
      fixture_.world.runFor(seconds);
      drop();
      owner_ = &next;
      in([&] { open(); });
    }
    void drop() {
      in([&] {
        catalog = nullptr;
        user = nullptr;
      });
    }
    /// Ends the app as a power failure does: nothing more reaches the disk.
    void kill() {
      process->disk().faults = {.worksFor = 0};
      drop();
      process->kill();
      process->disk().faults = {};
    }
    /// Closes everything and ends the app. Returns what is still alive then.
    std::vector<std::string> end() {
      in([&] {
        catalog->close();
        user->close();
      });
      drop();
      return process->end();
    }

    /// Lets simulated time pass until a promise of the app has resolved. Returns its outcome as
    /// text.
    std::string outcomeOf(const auto& makePromise) {
      return in([&] { return resolved(makePromise())->outcome().toText(); });
    }
    /// Like `outcomeOf`, but returns the first data value. The test fails if the outcome isn't
    /// data.
    Value dataOf(const auto& makePromise) {
      PlainValues data = in([&] {
        auto promise = resolved(makePromise());
        EXPECT_TRUE(promise->outcome().isData()) << name_ << ": " << promise->outcome().toText();
        return PlainValues(promise->outcome()[0]);
      });
      return data.values()[0];
    }

    Table document(std::string_view type, const std::string& id) {
      return dataOf([&] { return catalog->shared()->docStore().docValueOnceP(type, id); }).table();
    }
    /// Runs a query on the catalog's index, and returns its first column.
    std::vector<std::string> column(std::string_view sql) {
      return in([&] {
        auto answer = resolved(catalog->shared()->indexStore().queryP(sql));
        std::vector<std::string> texts;
        EXPECT_TRUE(answer->outcome().isData()) << name_ << ": " << answer->outcome().toText();
        if (!answer->outcome().isData()) return texts;
        for (Row row : Parameter<Rows>::read(answer->outcome()[0]))
          texts.push_back(row.value(0).toText());
        return texts;
      });
    }

    // Call these two within `in`.

    Running<void> writeP(std::string_view type, const std::string& id, const Table& overlay) {
      return catalog->shared()->docStore().editP(type, id, overlay);
    }
    /// Adds a photo as an import does: first its original and renditions, then its document.
    Promise<void> importP(const std::string& id, const std::string& captureDate) {
      const std::string original = "\xff\xd8\xff original of " + id;
      const std::string path =
          process->disk().folders().paths.at("spindaraDocuments") + "/" + id + ".jpg";
      process->disk().openToAppend(path)->write(original);
      Table local{{"devSettingsLastSetAtRev", "pending"},
                  {"originalFilePath", path},
                  {"original", Table{{"size", original.size()}}}};
      Table pictures;
      for (const char* name : {"thumbnail", "thumbnail2x", "preview"}) {
        const std::string bytes = picture(std::string(name) + " of " + id);
        pictures.append(bytes);
        local.set(name, Table{{"revId", "pending"}, {"md5", LkData::digest(bytes, "MD5")}});
      }
      const Table photo{{"captureDate", captureDate},
                        {"width", 3000},
                        {"height", 2000},
                        {"importSource", Table{{"fileName", "photo.jpg"},
                                               {"contentType", "image/jpeg"},
                                               {"fileSize", original.size()},
                                               {"sha256", HxDigest::digest(original, "SHA256").hex},
                                               {"importedBy", owner_->id}}},
                        {"_localOnly", local}};
      Ref store(&catalog->shared()->docStore());
      return LkPromises::allP(
                 [store](const std::string& bytes) {
                   return store->dataCache()->putP(LkData::digest(bytes, "MD5"),
                                                   LkData::make(bytes));
                 },
                 pictures)
          ->mapDataP([store, id, photo] { return store->editP("asset", id, photo); });
    }

    /// Adds a photo, and returns its id.
    std::string import(const std::string& captureDate) {
      return in([&] {
        const std::string id = LkIdGenerator::uuidInLowercaseHex();
        importP(id, captureDate)->runUntilDone();
        return id;
      });
    }

    sim::SimulatedProcess* process = nullptr;
    Ref<ZuUser> user;
    Ref<ZuCatalogService> catalog;

   private:
    template <class P>
    P resolved(P promise) {
      promise->runUntilDone();
      EXPECT_TRUE(fixture_.world.runUntil([&] { return promise->isResolved(); }, 300)) << name_;
      return promise;
    }
    SyncFixture& fixture_;
    const std::string name_;
    const cloud::User* owner_;
  };

  explicit SyncFixture(uint64_t seed = 1, cloud::Service::Options options = {})
      : world(seed), cloud(world, std::move(options)) {
    cloud.answer(ann.request("PUT", "/v1.0/catalogs/" + catalogId, R"({"name":"Ann's Library"})"));
  }
  /// Returns a JPEG that differs for each `text`.
  static std::string picture(const std::string& text) {
    static const std::string kPicture = Jpeg::encode(pictures::flag({30, 20}), 80);
    return kPicture + text;
  }
  /// Edits a photo so that it has this look. Its new renditions are picture(look + "preview") and
  /// so on.
  static Promise<void> developP(ZuCatalogService& catalog, const std::string& photo,
                                const std::string& look) {
    auto session = make<ZuDevelopSession>(catalog, photo);
    auto jpeg = [&](const char* name) { return LkData::make(picture(look + name)); };
    auto saved = session->saveAndCloseP({.xmpBase = look,
                                         .xmpLook = look,
                                         .userOrientation = 1,
                                         .preview = jpeg("preview"),
                                         .thumbnail = jpeg("thumbnail"),
                                         .highDpiThumbnail = jpeg("thumbnail2x"),
                                         .croppedWidth = 300,
                                         .croppedHeight = 200});
    session->close();
    return saved;
  }
  /// For tests that need modules of other folders.
  virtual void addMoreTo(ModuleRegistry&) {}
  void TearDown() override {
    for (auto& device : devices) EXPECT_THAT(device->end(), testing::IsEmpty()) << "still alive";
    EXPECT_THAT(observer.end(), testing::IsEmpty()) << "still alive";
    if (HasFailure()) std::cout << world.consoles();
  }
  Device& add(std::string name, const cloud::User& owner) {
    return *devices.emplace_back(std::make_unique<Device>(*this, std::move(name), owner));
  }
  /// Invites a guest to Ann's library. The guest accepts.
  void letIn(const cloud::User& guest, const std::string& email) {
    const std::string library = "/v1.0/catalogs/" + catalogId;
    cloud.answer(ann.request("POST", library, R"({"users":["+mailto:)" + email + R"("]})"));
    cloud.answer(guest.request("POST", library, R"({"sharing":{"state":"accepted"}})"));
  }
  /// Makes a backup of the service's data, in place of the one before.
  void backUpService() {
    cloud.kill();
    std::filesystem::remove_all(serviceFolder() + "-backup");
    std::filesystem::copy(serviceFolder(), serviceFolder() + "-backup",
                          std::filesystem::copy_options::recursive);
    cloud.start();
  }
  /// Sets the service back to its backup. It forgets whatever came since.
  void restoreService() {
    cloud.kill();
    std::filesystem::remove_all(serviceFolder());
    std::filesystem::copy(serviceFolder() + "-backup", serviceFolder(),
                          std::filesystem::copy_options::recursive);
    cloud.start();
  }
  std::string serviceFolder() { return cloud.process().disk().root() + "/service"; }

  /// Lets simulated time pass, by default enough for all devices to finish syncing.
  void settle(double seconds = 120) { world.runFor(seconds); }

  /// Whether devices keep their documents in the slot store. Set this before devices are added.
  bool usesSlotStore = false;
  sim::World world;
  cloud::SimulatedService cloud;
  cloud::User ann = cloud.signUp("ann@example.com", "secret", "Ann", "Example");
  const std::string catalogId = std::string(31, '0') + "1";
  std::vector<std::unique_ptr<Device>> devices;
  /// The process in which the test itself runs.
  sim::SimulatedProcess& observer = world.startProcess("test");
  Universe::Entered entered{observer.main()};
};

}  // namespace talvo
