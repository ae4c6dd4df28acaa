// An example to follow: a model with stored data, and its test. In the app:
//
// 1. Documents of a catalog or a user are kept by the overlay store, `ZuDocStore`: it holds local
//    edits until the service has them. catalog/CatalogDocuments.h reads and edits those of an open
//    catalog. (The slot store, `HxDocStore`, belongs to another way to sync, which an app can
//    choose with the capability "ZuDocStore.disable"; it sends no pictures, only their documents,
//    and can't resolve conflicts.)
// 2. src/documents/ names each field of a document once, with its type. An edit is an overlay: a
//    table with what changes. What a grid sorts or filters by is also a column in
//    catalog/IndexTables_*.cpp, and the filter stands in catalog/ZuCatCollectionFilters.cpp.
// 3. The function that makes the model is part of a module in src/models/, listed in Models.cpp, or
//    for a screen of a library in TalLibraryService.cpp. The model's value follows the store, and
//    its events change the store.
// 4. Work that takes long or writes files belongs on a worker. Declare the worker's messages
//    (runtime/workers/Ask.h), and list it in its folder's XModules.cpp. Tests add the modules of
//    each folder whose workers they need.
// 5. Tests run in the simulated world: models/ModelsFixture.h has one device, models/AppFixture.h
//    several with the service between them. If two devices may edit the data at once, add a case to
//    sync/SyncHistory_test.cpp. `./talvo` opens the model by its name.

#include "bridge/HxModels.h"
#include "core/HxArguments_uuid.h"
#include "core/ModuleRegistry.h"
#include "docstore/DocStoreModules.h"
#include "docstore/overlay/ZuDocStore.h"
#include "documents/AlbumFields.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

constexpr const char* kCatalog = "0123456789abcdef0123456789abcdef";
constexpr const char* kAlbum = "00000000000000000000000000000001";

/// Shows the name of an album, and changes it. The parameter's type Uuid checks the id when the
/// model is opened. The service would never accept a document with a wrong id, and all later
/// uploads would wait behind it.
Ref<HxModel> albumNameModel(std::string_view catalogId, Uuid albumId) {
  auto store = make<ZuDocStore>(catalogId);
  auto model = make<HxModel>(store->docValueB("album", albumId)->mapB([](Table album) {
    return std::string(AlbumFields::name.in(album).value_or("Untitled"));
  }));
  model->onEvent("rename(name)", "gives the album another name",
                 [store, albumId](std::string_view name) {
                   Table overlay;
                   AlbumFields::name.set(overlay, name);
                   return store->editP("album", albumId.text(), overlay);
                 });
  model->addCloseTarget(store);
  return model;
}

struct AlbumNameModel : sim::Simulated {
  AlbumNameModel() {
    ModuleRegistry& registry = device.process().modules();
    DocStoreModules::addTo(registry);
    registry.add("Models", [](Module&) {
      HxModels::serveModels(
          {{"albumNameModel(catalogId, albumId)", "the name of an album", albumNameModel}});
    });
  }
};

TEST_F(AlbumNameModel, KeepsTheNameThatTheAlbumWasGiven) {
  auto models = make<HxModels>(make<HxWorkerThread>("Models"));
  auto open = [&] { return models->openModel("albumNameModel", {kCatalog, kAlbum}); };
  auto shows = [&](const AnyBehavior& name, std::string_view expected) {
    return world.runUntil([&] { return name->valueNow() == expected; });
  };
  auto album = open();
  EXPECT_TRUE(shows(album->valueB(), "Untitled"));
  album->postEvent("rename", {"Norway"});
  album->close();
  EXPECT_TRUE(shows(open()->valueB(), "Norway"));
  models->close();
}

}  // namespace
}  // namespace talvo
