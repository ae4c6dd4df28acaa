#pragma once

// What the tests of uploads and downloads share: Ada's library, on her phone and on the service.
// Nothing is synced by itself. The phone can be killed and started again.

#include "accounts/SignInFixture.h"
#include "accounts/ZuCatalogUrls.h"
#include "core/Format.h"
#include "docstore/overlay/ZuDocStore.h"
#include "documents/AlbumFields.h"
#include "documents/AssetFields.h"
#include "documents/SpaceFields.h"
#include "indexstore/HxIndexStoreImp.h"
#include "testing/Documents.h"
#include "testing/Simulated.h"
#include "transfers/HxZuDownloadTask.h"

namespace talvo {

struct TransfersFixture : sim::Simulated {
  explicit TransfersFixture(size_t pageSize = 100)
      : cloud(world, {.folder = "", .pageSize = pageSize}) {
    serve("PUT", "", R"({"name":"Ada's Library"})");
    startPhone();
  }
  void TearDown() override {
    index->close();
    store->close();
    user->close();
    dropAll();
    EXPECT_THAT(phone->end(), testing::IsEmpty()) << "still alive on the phone";
    inPhone.reset();
    Simulated::TearDown();
  }

  void startPhone(const std::string& name = "phone") {
    phone = &world.startProcess(name);
    phone->process().shared<LogDefaults>().level = logLevel;
    inPhone.emplace(phone->main());
    ModuleRegistry& modules = phone->process().modules();
    addModulesForAccountsTo(modules);
    HxIndexStoreImp::addDefinition(modules, "Memberships", memberships);
    user = signIn(cloud, ada);
    auto documents = make<ZuDocStore>(catalogId);
    store = documents;
    index = make<HxIndexStore>(documents, "Memberships");
  }
  void killPhone() {
    phone->disk().faults = {.worksFor = 0};
    dropAll();
    phone->kill();
    phone->disk().faults = {};
    inPhone.reset();
  }
  void dropAll() {
    index = nullptr;
    store = nullptr;
    user = nullptr;
  }
  /// The index tables that tell what is in an album or a space, and which files photos name.
  static HxIndexStoreSchema memberships() {
    HxIndexStoreSchema schema;
    auto add = [&](const char* table, const char* columns, const auto& first, const auto& second) {
      schema.addTable({.sql = "CREATE TABLE " + std::string(table) + "( " + columns + " )",
                       .map = [=](const Table& document, Emit& emit) {
                         if (Document::typeOf(document) == table && !Document::isDeleted(document))
                           emit(first.in(document), second.in(document));
                       }});
    };
    add("album_asset", "albumId, assetId", AlbumAssetFields::album, AlbumAssetFields::asset);
    add("space_asset", "spaceId, assetId", SpaceFields::space, SpaceFields::asset);
    add("space_album", "spaceId, albumId", SpaceFields::space, SpaceFields::album);
    schema.addTable({.sql = "CREATE TABLE cacheReferences( md5 )",
                     .map = [](const Table& document, Emit& emit) {
                       if (auto path = AssetFields::originalFilePath.in(document)) emit(path);
                     }});
    return schema;
  }

  static std::string id(int number) { return formatText("%032d", number); }

  /// Sends a request as another of Ada's devices, to a path below the catalog's.
  HttpResponse serve(const char* method, const std::string& path, std::string body = {},
                     HttpHeaders headers = {}) {
    HttpResponse response = cloud.answer(ada.request(method, "/v1.0/catalogs/" + catalogId + path,
                                                     std::move(body), std::move(headers)));
    EXPECT_LT(response.status, 300) << method << " " << path << "\n" << response.body.view();
    return response;
  }
  /// Adds a new photo as another of Ada's devices.
  void serveAsset(int number, const std::string& payload = "{}") {
    serve("PUT", "/assets/" + id(number) + "/revisions/" + id(number),
          R"({"subtype":"jpeg","payload":)" + payload + "}");
  }

  HxZuDownloadTask::Context context() const {
    return {.docStore = store,
            .indexStore = index,
            .zuUser = user,
            .catalogId = catalogId,
            .catalogUrl = ZuCatalogUrls::catalogUrl(catalogId)};
  }
  /// Downloads until nothing is new.
  void download() {
    for (std::string outcome = "data, true"; outcome.starts_with("data, true");)
      outcome = outcomeOf(HxZuDownloadTask::downloadLatestFromZuP(context()));
  }

  /// Runs the world until a promise is resolved, and returns its first data value.
  Value dataOf(const auto& promise) {
    std::string text = outcomeOf(promise);
    EXPECT_TRUE(promise->isResolved() && promise->outcome().isData()) << text;
    return promise->isResolved() ? promise->outcome()[0] : Value();
  }
  Table document(std::string_view type, int number) {
    return dataOf(store->docValueOnceP(type, id(number))).table();
  }
  /// Changes a document on the phone. `overlay` is the text of a Lua table.
  void edit(std::string_view type, int number, std::string_view overlay) {
    dataOf(store->editP(type, id(number), tableOf(overlay)));
  }

  cloud::SimulatedService cloud;
  cloud::User ada = cloud.signUp("ada@example.com", "secret", "Ada", "Example");
  const std::string catalogId = id(1);

  Log::Level logLevel = Log::Level::WARN;  // of a phone that starts
  sim::SimulatedProcess* phone = nullptr;
  std::optional<Universe::Entered> inPhone;
  Ref<ZuUser> user;
  Ref<DocumentStore> store;
  Ref<HxIndexStore> index;
};

}  // namespace talvo
