// An example to follow: a model with stored data, and its test. In the app the function would be a
// module of src/models/, listed in Models.cpp.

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

/// Shows the name of an album, and changes it. As a Uuid the id is checked when the model is
/// opened: the service would never take a document with a wrong one, nor whatever waits behind it.
Ref<HxModel> albumNameModel(std::string_view catalogId, Uuid albumId) {
  auto store = make<ZuDocStore>(catalogId);
  auto model = make<HxModel>(store->docValueB("album", albumId)->mapB([](Table album) {
    return std::string(AlbumFields::name.in(album).value_or("Untitled"));
  }));
  model->onEvent("rename(name)", "gives the album another name",
                 [store, albumId](std::string_view name) {
                   Table overlay;
                   AlbumFields::name.set(overlay, name);
                   return store->applyOverlayToDocumentP(
                       {{"docType", "album"}, {"docId", albumId.text()}, {"overlay", overlay}});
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
