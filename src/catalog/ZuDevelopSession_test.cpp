// Editing a photo, and what happens when two devices do it at once.

#include "catalog/ZuDevelopSession.h"

#include "catalog/CatalogFixture.h"
#include "catalog/ZuCatConflicts.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "core/LkTableUtils.h"
#include "runtime/cache/LkDataCache.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"
#include "testing/ErrorOf.h"
#include "transfers/ZuCatalogUploadStatus.h"

namespace talvo {
namespace {

struct ZuDevelopSessionTest : CatalogFixture {
  Catalog& library() { return *catalog; }
  Table photoOf(const std::string& id) {
    return dataOf(ZuCatPhotoInfo::photoInfoP(library(), id)).table();
  }
  static ZuDevelopSession::NewSettings brighter() {
    return {.xmpBase = "base",
            .xmpLook = "bright",
            .userOrientation = 1,
            .preview = make<DataBlob>(std::string("a preview")),
            .thumbnail = make<DataBlob>(std::string("a thumbnail")),
            .highDpiThumbnail = make<DataBlob>(std::string("a large thumbnail")),
            .croppedWidth = 1500,
            .croppedHeight = 1000};
  }
};

TEST_F(ZuDevelopSessionTest, SavesTheSettingsAndWhatTheyMakeOfThePhoto) {
  const std::string photo =
      addPhoto("2012-05-02T08:07:06", {{"develop", Table{{"TEMP_XMP", "all"}}}});
  auto session = make<ZuDevelopSession>(library(), photo);
  const Table settings = dataOf(session->developSettingsP()).table();
  EXPECT_EQ(settings["xmpSingleBlock"], "all");
  EXPECT_EQ(settings["xmpLook"], "");

  auto incomplete = brighter();
  incomplete.preview = nullptr;
  EXPECT_EQ(errorOf([&] { session->saveAndCloseP(incomplete); }),
            "ZuDevelopSession:saveAndCloseP: newPreview missing");
  auto inadequate = brighter();
  inadequate.negativeIsInadequate = {256, 144, 1536, 1024};
  dataOf(session->saveAndCloseP(inadequate));
  session->close();

  Table saved = photoOf(photo);
  EXPECT_EQ(saved["develop"].table()["TEMP_XMP"], "");
  EXPECT_EQ(saved["develop"].table()["xmpLook"], "bright");
  EXPECT_TRUE(saved["_conflict"].isAbsent());
  using LkTableUtils::derefOpt;
  const Value preview = derefOpt(saved, "_localOnly", "preview");
  EXPECT_EQ(preview.table()["referenceWidth"], 1500);
  EXPECT_EQ(derefOpt(preview, "zuUpdateRendition", "width"), 1536);
  auto cache = library().docStore().dataCache();
  EXPECT_EQ(dataOf(cache->getP(preview.table()["md5"].toText())).toText(), "a preview");

  // These renditions are large enough, so the service needn't make any.
  auto again = make<ZuDevelopSession>(library(), photo);
  dataOf(again->saveAndCloseP(brighter()));
  again->close();
  EXPECT_TRUE(derefOpt(photoOf(photo), "_localOnly", "preview", "zuUpdateRendition").isAbsent());
}

TEST_F(ZuDevelopSessionTest, KeepsWhatAnotherDeviceChangedMeanwhile) {
  const std::string photo = addPhoto("2012-05-02T08:07:06");
  auto edit = [&] {
    auto session = make<ZuDevelopSession>(library(), photo);
    dataOf(session->developSettingsP());
    write("asset", photo,
          {{"changedOnDevice", "Ben's phone"}, {"develop", Table{{"xmpLook", "dark"}}}});
    dataOf(session->saveAndCloseP(brighter()));
    session->close();
  };
  edit();
  Table saved = photoOf(photo);
  EXPECT_EQ(saved["develop"].table()["xmpLook"], "bright");
  EXPECT_EQ(LkTableUtils::derefOpt(saved, "_conflict", "develop", "xmpLook"), "dark");
  EXPECT_EQ(LkTableUtils::derefOpt(saved, "_conflict", "changedOnDevice"), "Ben's phone");
  EXPECT_EQ(ZuCatalogUploadStatus::calculateUploadStatus(saved), "_conflict");

  Behavior<bool> any = ZuCatConflicts::anyPhotoHasConflictB(library());
  EXPECT_TRUE(world.runUntil([&] { return any->valueNow() == true; }));
  const Running<void> resolved =
      ZuCatConflicts::resolveConflictP(library(), photo, ZuCatConflicts::ResolveWith::local);
  write("asset", photo, {{"_localOnly", Table{{"uploadWave", 2}}}});  // as the sync does
  dataOf(resolved);
  EXPECT_TRUE(world.runUntil([&] { return any->valueNow() == false; }));
  any->close();
  EXPECT_EQ(photoOf(photo)["develop"].table()["xmpLook"], "bright");
  EXPECT_EQ(outcomeOf(ZuCatConflicts::resolveConflictP(library(), photo,
                                                       ZuCatConflicts::ResolveWith::local)),
            "error, There was no conflict to resolve.");
}

TEST_F(ZuDevelopSessionTest, KeepsWhatASyncBringsWhileItSaves) {
  for (int steps = 0; steps < 15; steps++) {
    const std::string photo = LkIdGenerator::uuidInLowercaseHex();
    auto bring = [&](const char* look) {
      return library().docStore().setServerValueP(
          "asset", photo,
          {{"develop", Table{{"xmpLook", look}}},
           {"_serverProvidedMetadata", Table{{"updated", look}}}});
    };
    dataOf(bring("old"));
    auto session = make<ZuDevelopSession>(library(), photo);
    dataOf(session->developSettingsP());
    const auto saved = session->saveAndCloseP(brighter());
    for (int i = 0; i < steps; i++) world.step();
    dataOf(bring("dark"));
    dataOf(saved);
    session->close();
    EXPECT_EQ(LkTableUtils::derefOpt(photoOf(photo), "_conflict", "develop", "xmpLook"), "dark")
        << steps;
  }
}

TEST_F(ZuDevelopSessionTest, IsInTheDiagnosticLogOfItsUserOnly) {
  const std::string photo = addPhoto("2012-05-02T08:07:06", {{"caption", "At the clinic"}});
  make<ZuDevelopSession>(library(), photo)->close();
  auto report = [&] { return dataOf(HxDiagnosticLog::generateHtmlReportP("Talvo").page).toText(); };
  EXPECT_THAT(report(), testing::HasSubstr("At the clinic"));
  ZuAccountService::setCurrentUser(cloud.signUp("eve@example.com").id);
  EXPECT_THAT(report(), testing::Not(testing::HasSubstr("At the clinic")));
}

TEST_F(ZuDevelopSessionTest, WantsProxiesForLargePhotos) {
  struct {
    Table size;
    bool wantsProxy;
  } cases[] = {
      {{{"width", 2048}, {"height", 1000}}, true},
      {{{"width", 2047}, {"height", 2047}}, false},
      {{{"width", 4000},
        {"height", 3000},
        {"develop", Table{{"croppedWidth", 1000}, {"croppedHeight", 800}}}},
       false},
  };
  for (const auto& [size, wantsProxy] : cases)
    EXPECT_EQ(
        dataOf(ZuDevelopSession::wantsProxyP(library(), addPhoto("2012-05-02T08:07:06", size))),
        wantsProxy)
        << size["width"].toText();
}

}  // namespace
}  // namespace talvo
