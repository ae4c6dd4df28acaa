#pragma once

// What the tests of uploaders for the slot store share: a library there, whose photos are on the
// service but for their binaries, and a substitute for the sync that brings changes from the
// service.

#include "accounts/SignInFixture.h"
#include "accounts/ZuCatalogUrls.h"
#include "core/Format.h"
#include "docstore/slots/HxDocStore.h"
#include "indexstore/HxIndexStoreImp.h"
#include "testing/Documents.h"
#include "testing/Simulated.h"
#include "transfers/slots/HxZuCatalog.h"
#include "util/LkJsonDecoder.h"

namespace talvo {

struct SlotStoreFixture : sim::Simulated {
  explicit SlotStoreFixture(void (*generateIndexSchema)(HxIndexStoreSchema&))
      : generateIndexSchema(generateIndexSchema) {
    addModulesForAccountsTo(device.process().modules());
    user = signIn(cloud, ada);
    ask("PUT", "", R"({"name":"Norway"})");
  }
  void openLibrary() {
    HxIndexStoreImp::addDefinition(device.process().modules(), "Uploads", [this] {
      HxIndexStoreSchema schema;
      generateIndexSchema(schema);
      return schema;
    });
    store = HxDocStore::ofCatalog(id(1));
    index = make<HxIndexStore>(store, "Uploads");
    catalog.emplace(ZuCatalogUrls::baseServerUrl(), id(1), user);
  }
  void TearDown() override {
    catalog.reset();
    index->close();
    store->close();
    user->close();
    index = nullptr;
    store = nullptr;
    user = nullptr;
    Simulated::TearDown();
  }

  static std::string id(int number) { return formatText("%032d", number); }
  HttpResponse ask(const char* method, const std::string& path, std::string body = {}) {
    HttpResponse response =
        cloud.answer(ada.request(method, "/v1.0/catalogs/" + id(1) + path, std::move(body)));
    EXPECT_LT(response.status, 300) << method << " " << path << "\n" << response.body.view();
    return response;
  }
  /// Adds an asset on the service and on the device.
  void addAsset(int number) {
    ask("PUT", "/assets/" + id(number) + "/revisions/" + id(number),
        R"({"subtype":"jpeg","payload":{}})");
    download("/assets/" + id(number));
  }
  /// Stores on the device what the service has of a document.
  void download(const std::string& path) {
    Table entry = LkJsonDecoder::decodeWebSafeJson_stripNull(ask("GET", path).body.view()).table();
    store->applyOverlayP({{"_id", entry["_id"]},
                          {"_slot", "main"},
                          {"type", entry["type"]},
                          {"captureDate", "2012-05-02T08:07:06"},
                          {"_serverProvidedMetadata", Table{{"links", entry["links"]}}}});
  }
  Table filesOnService(int number) {
    return cloud.contentsOf(id(1))[id(number)].table()["files"].table();
  }
  Table document(int number) {
    Promise<Table> document = store->docValueP(id(number));
    outcomeOf(document);
    return document->outcome()[0].table();
  }

  void (*const generateIndexSchema)(HxIndexStoreSchema&);
  cloud::SimulatedService cloud{world};
  cloud::User ada = cloud.signUp("ada@example.com", "secret", "Ada", "Example");
  Ref<ZuUser> user;
  Ref<HxDocStore> store;
  Ref<HxIndexStore> index;
  std::optional<HxZuCatalog> catalog;
};

}  // namespace talvo
