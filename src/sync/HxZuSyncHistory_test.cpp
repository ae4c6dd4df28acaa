// Random histories of a library whose documents lie in the framework store, on two devices, while
// the service and the devices fail. Once that has ended, both devices and the service have the same
// documents, but for those in conflict, which nothing here resolves.

#include "catalog/ZuCatAlbums.h"
#include "core/Format.h"
#include "core/LkTableUtils.h"
#include "sync/SyncFixture.h"

namespace talvo {
namespace {

using LkTableUtils::derefOpt;

// Plays 60 random edits, faults and kills on a phone and a tablet of one user, then lifts the
// faults and compares what both devices and the service hold. step() draws one action, carries it
// out and adds it to `told`, which run() prints only after a failure. The ids in `photos` and
// `albums` feed both the later steps and the final comparison. The draws come from the fixture's
// world, which gets the seed, so a failing seed can be played again.
struct HxZuSyncHistory : SyncFixture {
  explicit HxZuSyncHistory(int seed) : SyncFixture(static_cast<uint64_t>(seed)) {
    usesFrameworkStore = true;
    for (const char* name : {"phone", "tablet"}) add(name, ann);
  }
  // GoogleTest leaves this pure virtual. The struct is created by hand inside a test, so it needs
  // a body, though an empty one.
  void TestBody() override {}

  std::string told;
  std::vector<std::string> photos, albums;
  int lastId = 100;

  // `count` must not be 0, since the remainder would be undefined. Callers check lists that may
  // still be empty.
  size_t pick(size_t count) { return world.random()() % count; }
  const std::string& pick(const std::vector<std::string>& list) { return list[pick(list.size())]; }

  void write(Device& device, const char* type, const std::string& id, const std::string& overlay) {
    told += " " + std::string(type) + " " + id + " " + overlay;
    device.in([&] { device.writeP(type, id, tableOf(overlay))->runUntilDone(); });
  }
  std::string newId() { return formatText("%032d", ++lastId); }
  void step() {
    const size_t on = pick(devices.size());
    Device& device = *devices[on];
    told += "\n" + std::to_string(on);
    const std::string value = std::to_string(pick(1000));
    // Skips photos without a width on this device, such as one that hasn't arrived from the other
    // device yet. The step then changes nothing.
    auto onPhoto = [&](const std::string& overlay) {
      const std::string& photo = pick(photos);
      if (device.document("asset", photo)["width"].isNumber())
        write(device, "asset", photo, overlay);
    };
    // The first step always adds a photo, so the other cases have one to pick. Of the 13 draws, 10
    // to 12 reach the default case.
    switch (photos.empty() ? 0 : pick(13)) {
      case 0:
      case 1:
        photos.push_back(newId());
        return write(device, "asset", photos.back(), "{width = 3000, height = 2000}");
      case 2:
        albums.push_back(newId());
        return write(device, "album", albums.back(), "{name = \"" + value + "\"}");
      case 3:
        if (albums.empty()) return;
        return write(
            device, "album_asset", newId(),
            "{album = {_id = \"" + pick(albums) + "\"}, asset = {_id = \"" + pick(photos) + "\"}}");
      case 4:
        // Together with the draw above, only about one step in 39 tries to delete a photo, so most
        // of them live on.
        if (pick(3) == 0) onPhoto("{_deleted = true}");
        return;
      case 5: {
        told += " the service fails";
        cloud::Fault fault{.path = "*/v1.0/catalogs/*", .times = 1 + pick(5)};
        // Either the answer gets lost or the service refuses with 503, never both. The fault hits
        // one to five requests.
        fault.losesAnswer = pick(2) == 0;
        if (!fault.losesAnswer)
          fault.answer = HttpResponse{.status = 503, .headers = {}, .body = std::string("{}")};
        cloud.faults().add(fault);
        return;
      }
      case 6:
        told += " is killed";
        // The disk gets its limit before the world runs on, so the kill can come after writes have
        // begun to fail.
        device.process->disk().faults = {.worksFor = pick(60)};
        world.runFor(static_cast<double>(pick(3)));
        device.kill();
        return device.start();
      case 7:
        return onPhoto("{keywords = {[\"Jürgen " + value + "\"] = true}}");
      case 8:
        return onPhoto("{favorites = {me = {_delete = true}}}");
      case 9:
        return onPhoto("{favorites = {me = true}}");
      default:
        // The value has no quotes here, so it is a number, unlike an album's name.
        // expectAgreement() therefore compares texts.
        return onPhoto((pick(2) == 0 ? "{caption = " : "{title = ") + value + "}");
    }
  }

  /// What a document holds; nothing when it was deleted, or never came.
  static std::string fieldsOf(const Table& document) {
    Table fields;
    // Private keys differ between devices, and an empty table means the same as none: {width =
    // 3000, favorites = {}} counts as {width = 3000}.
    for (auto [key, value] : document)
      if (!key.text().starts_with('_') && !(value.isTable() && value.table().empty()))
        fields.set(key, value);
    return document["_deleted"].isTrue() || fields.empty() ? "" : onOneLine(fields);
  }
  void expectAgreement(const char* type, const std::string& id) {
    const Table here = devices[0]->document(type, id), there = devices[1]->document(type, id);
    // A conflict on either device ends the whole check, also the one against the service.
    for (const Table& document : {here, there})
      if (const Value status = derefOpt(document, "_syncStatus", "zu");
          !derefOpt(status, "conflicts").isAbsent())
        return;
    EXPECT_EQ(fieldsOf(here), fieldsOf(there)) << type << " " << id;
    const Value onService = cloud.contentsOf(catalogId)[id];
    EXPECT_EQ(onService.isAbsent(), fieldsOf(here).empty()) << type << " " << id;
    // A photo's fields lie in its payload on the service, an album's at the top.
    for (const char* field : {"caption", "title", "name"})
      if (onService.isTable())
        EXPECT_EQ(
            here[field].toText(),
            derefOpt(type == std::string("asset") ? derefOpt(onService, "payload") : onService,
                     field)
                .toText())
            << id;
  }
  void run() {
    for (int i = 0; i < 60; i++) {
      step();
      world.runFor(static_cast<double>(pick(60)) / 10);
    }
    // Some faults may not have used up their number of requests yet.
    cloud.faults() = {};
    settle(600);
    for (const std::string& photo : photos) expectAgreement("asset", photo);
    for (const std::string& album : albums) expectAgreement("album", album);
    if (HasFailure()) std::cout << told << "\n";
  }
};

struct HxZuSyncHistoryTest : testing::TestWithParam<int> {};

TEST_P(HxZuSyncHistoryTest, EndsInAgreement) {
  HxZuSyncHistory history(GetParam());
  history.run();
  // GoogleTest tears down only the fixtures that it creates itself, so this one needs the call.
  history.TearDown();
}

// The end of the range is exclusive: the seeds are 1 to 4.
INSTANTIATE_TEST_SUITE_P(Seeds, HxZuSyncHistoryTest, testing::Range(1, 5));

}  // namespace
}  // namespace talvo
