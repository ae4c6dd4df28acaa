#pragma once

// Base of the tests for catalogs: a device on which Ada is signed in, with her catalog open, and
// the simulated cloud service.
//
//   struct AlbumsTest : CatalogFixture {};
//   TEST_F(AlbumsTest, ...) {
//     std::string photo = addPhoto("2012-05-02T08:07:06");
//     ZuCatAlbums::createAlbumP(*catalog, "Norway");
//
// Nothing is synced automatically. The tests have a sync worker without agents, which answers
// requests as the real one does when it has none.

#include "accounts/SignInFixture.h"
#include "accounts/ZuCatalogUrls.h"
#include "catalog/CatalogModules.h"
#include "catalog/ZuCatalogService.h"
#include "core/ModuleRegistry.h"
#include "documents/CatalogFields.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "testing/Documents.h"
#include "testing/Simulated.h"
#include "transfers/WompaMessages.h"
#include "util/LkIdGenerator.h"

namespace talvo {

struct CatalogFixture : sim::Simulated {
  /// `serveMore` can add handlers to the sync worker.
  explicit CatalogFixture(std::function<void()> serveMore = [] {}) {
    addModulesTo(device);
    device.process().modules().add(WompaMessages::kWorker, [serveMore](Module&) {
      answerWithoutAgents();
      serveMore();
    });
    user = signIn(cloud, ada);
    cloud.answer(ada.request("PUT", "/v1.0/catalogs/" + catalogId, R"({"name":"Ada's Library"})"));
    catalog = make<ZuCatalogService>(catalogId, user);
  }
  void TearDown() override {
    catalog->close();
    catalog = nullptr;
    user->close();
    user = nullptr;
    Simulated::TearDown();
  }

  static void addModulesTo(sim::SimulatedProcess& process) {
    ModuleRegistry& modules = process.process().modules();
    addModulesForAccountsTo(modules);
    CatalogModules::addTo(modules);
    modules.add(WompaMessages::kWorker, [](Module&) { answerWithoutAgents(); });
  }
  static void answerWithoutAgents() {
    using namespace WompaMessages;
    using HxRequestDispatcher::onMessage;
    auto always = [](const auto& message, const Value& value) {
      onMessage(message.name, [value](Value) { return LkReactive::constantB({value}); });
    };
    for (const auto& message : {existsOnZuB, serviceAvailableB}) always(message, true);
    for (const auto& message : {isUploadingToZuB, isDownloadingFromZuB, accessErrorB})
      always(message, false);
    for (const auto& message : {syncEnabledB, hasDownloadedSuccessfullyB}) always(message, false);
    for (const auto& message : {uploadErrorB, downloadErrorB, storeLinkB}) always(message, {});
    always(downloadingFromZuProgressB, false);
    onMessage(getZuDownloadOriginalsEnabled.name,
              [] { return LkPrefs::prefB("DownloadOriginals"); });
    for (const auto& message : {startSync, stopSync, stopOriginalsAgent, startPurgeAgent,
                                stopPurgeAgent, purgeAllEligible})
      onMessage(message.name, [](Value) {});
    onMessage(setZuAutoSyncEnabled.name, [](Value) {});
    onMessage(startOriginalsAgent.name, [](Value) {});
    onMessage(syncNowP.name,
              [](Value) { return Outcome::error("sync not enabled for this catalog"); });
  }

  /// Sets the catalog's owner, as the first sync does.
  void setOwner(const cloud::User& owner) {
    const std::string& id = catalog->shared()->getCatalogId();
    Table overlay;
    CatalogFields::owner.set(overlay, CatalogFields::kAccount + owner.id);
    write("catalog", id, overlay);
  }
  /// Writes a document of the catalog, or changes it.
  void write(std::string_view type, const std::string& id, const Table& overlay) {
    catalog->shared()->docStore().editP(type, id, overlay);
  }
  /// Adds a photo that can be shown, with this capture date. The overlay can add further fields.
  /// Returns the photo's id.
  std::string addPhoto(std::string_view captureDate, const Table& overlay = {}) {
    std::string id = LkIdGenerator::uuidInLowercaseHex();
    write("asset", id,
          {{"captureDate", captureDate},
           {"width", 3000},
           {"height", 2000},
           {"importSource", Table{{"fileName", "photo.jpg"}, {"importedBy", ada.id}}},
           {"_localOnly", Table{{"thumbnail", Table{{"md5", id}}}}}});
    if (!overlay.empty()) write("asset", id, overlay);
    return id;
  }
  /// Runs the simulated world until the promise has resolved, and returns its data.
  Value dataOf(const auto& promise) {
    std::string text = outcomeOf(promise);
    EXPECT_TRUE(promise->isResolved() && promise->outcome().isData()) << text;
    return promise->isResolved() ? promise->outcome()[0] : Value();
  }
  /// All rows of a query, as "a 1, b 2".
  std::string rowsOf(std::string_view sql, const Values& arguments = {}) {
    Rows rows =
        Parameter<Rows>::read(dataOf(catalog->shared()->indexStore().queryP(sql, arguments)));
    std::string text;
    for (Row row : rows) {
      text += text.empty() ? "" : ", ";
      for (size_t i = 0; i < row.size(); i++) text += (i > 0 ? " " : "") + row.value(i).toText();
    }
    return text;
  }

  cloud::SimulatedService cloud{world};
  cloud::User ada = cloud.signUp("ada@example.com", "secret", "Ada", "Example");
  const std::string catalogId = LkIdGenerator::uuidInLowercaseHex();
  Ref<ZuUser> user;
  Ref<ZuCatalogService> catalog;
};

}  // namespace talvo
