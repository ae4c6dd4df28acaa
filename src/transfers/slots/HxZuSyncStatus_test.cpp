/*
 * Takes one photo through the stages of its status in a simulated slot store, and tests the filter
 * for hosts separately. The main test alternates between writing to the photo and calling
 * status(), which opens new queries, lets the simulated world run and closes them again.
 */
#include "transfers/slots/HxZuSyncStatus.h"

#include "runtime/HxCapabilities.h"
#include "transfers/slots/HxZuSyncUtils.h"
#include "transfers/slots/SlotStoreFixture.h"

namespace talvo {
namespace {

struct HxZuSyncStatusTest : SlotStoreFixture {
  HxZuSyncStatusTest() : SlotStoreFixture(&HxZuSyncStatus::generateIndexSchema) {
    // The map keeps the types that it finds when the schema is generated, so they are set before
    // the library opens.
    HxCapabilities::setCapability("HxZuBinaryUploader.renditionTypes", "144h,1024");
    HxCapabilities::setCapability("HxZuBinaryUploader.proxyTypes", "2048");
    openLibrary();
  }
  void write(const std::string& overlay) {
    // Fields that the overlay doesn't name keep their values, which lets accept() add one link at
    // a time.
    Table change = tableOf(overlay);
    change.set("_id", id(1));
    change.set("_slot", "main");
    outcomeOf(store->applyOverlayP(change));
  }
  /// Marks the photo's fields, and one more of its binaries, as accepted by the service.
  void accept(const std::string& relation) {
    // The hash leaves out _serverProvidedMetadata, so it still fits the document after this write.
    write("{_serverProvidedMetadata = {hxZuPayloadHash = \"" +
          HxZuSyncUtils::hashDocValue(document(1)) + "\", links = {[\"" + relation +
          "\"] = {href = \"/x\"}}}}");
  }
  std::string status() {
    Behavior<Value> status = HxZuSyncStatus::syncStatusForAssetB(*index, id(1));
    Behavior<Value> count = HxZuSyncStatus::countAssetsToBeUploadedB(*index);
    Behavior shown = status->onDataB([](const Value&) {});
    Behavior counted = count->onDataB([](const Value&) {});
    // The values are unknown until the index has answered, so the world has to run before they are
    // read.
    world.runFor(2);
    const std::string text = status->valueNow().toText() + " " + count->valueNow().toText();
    status->close();
    count->close();
    return text;
  }
};

TEST_F(HxZuSyncStatusTest, NamesWhatIsSentNext) {
  EXPECT_EQ(status(), "done 0");
  write("{type = \"asset\", width = 3}");
  EXPECT_EQ(status(), "metadata 1");
  const struct {
    const char* relation;
    const char* next;
  } steps[] = {{"self", "renditions 1"},
               {"/rels/rendition_type/144h", "renditions 1"},
               {"/rels/rendition_type/1024", "proxies 1"},
               {"/rels/proxy_type/2048", "master 1"},
               {"/rels/master", "done 0"}};
  // The status moves on only when a kind is complete: after 144h it is still "renditions", because
  // 1024 is missing.
  for (auto& [relation, next] : steps) {
    accept(relation);
    EXPECT_EQ(status(), next) << relation;
  }
  // The caption changes the hash, and the links alone don't make the photo current.
  write("{caption = \"Fjord\"}");
  EXPECT_EQ(status(), "metadata 1");
  // The caption is still unsent, so this also shows that an error comes before "metadata".
  write("{_localOnly = {proxy = {[\"2048\"] = {error = \"415\"}}}}");
  EXPECT_EQ(status(), "error 1");
}

TEST_F(HxZuSyncStatusTest, CanBeAddedToAnIndexByTheHost) {
  HxZuSyncStatus::addTo(device.process().modules());
  HxCapabilities::addFilter("tables", "host", "HxZuSyncStatus.filterIndexDefinitions");
  const Table tables = HxCapabilities::callFilters("tables", {Table()})[0].table();
  const Table definition = tables["zuSyncStatusForUI"].table();
  Value status;
  // Runs the map with a Function as its emitter, which the schema in the other test doesn't do.
  definition["map"].function()(tableOf("{_docType = \"asset\"}"),
                               Function([&](Value emitted) { status = emitted; }));
  EXPECT_EQ(status, "metadata");
}

}  // namespace
}  // namespace talvo
