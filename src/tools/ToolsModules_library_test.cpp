// Tests the functions that self-tests and other scripts have for libraries.

#include "catalog/CatalogFixture.h"
#include "tools/ToolsModules.h"
#include "tools/script/ScriptEngine.h"

namespace talvo {
namespace {

struct LibraryInScriptsTest : CatalogFixture {
  LibraryInScriptsTest() { ToolsModules::addTo(device.process().modules()); }
  std::string run(const std::string& text, const Values& arguments = {}) {
    return outcomeOf(ScriptEngine::current().runP({text, "Test.lua", arguments}));
  }
};

TEST_F(LibraryInScriptsTest, DoesWhatTheAppCanDo) {
  const std::string early = addPhoto("2012-05-02T08:07:06"), late = addPhoto("2013-05-02T08:07:06");
  EXPECT_EQ(run(R"(
    local id, early, late = ...
    require "ZuCatalogService"
    local library = ZuCatalogService.make(id)
    local album = wait(library:createAlbumP("Norway"))
    local isTwin = pcall(function() wait(library:createAlbumP("norway")) end)
    wait(library:createAlbumP("norway", true))
    wait(library:addAssetsToAlbumP(album, {early, late}))
    wait(library:setMyFavoriteP(late, true))
    wait(library:setAssetCaptionP(late, "Fjord"))
    wait(library:shareAlbumP(album))
    local first = wait(library:globalGridCollectionInfoP(album, true)).photos[1].id
    local day = wait(library:collectionInfoP("date", album, "date\t2013-05-02", {"favorites"}))
    local comment = wait(library:addCommentP(false, late, "Cold!"))
    local _, fault = pcall(library.recordExportP, library, {photoId = late, place = "Oslo"})
    local caption, isShared = wait(library:getAssetCaptionP(late)), wait(library:isAlbumSharedP(album))
    library:close()
    return isTwin, first == early, day.assetCount, #comment, caption, isShared, fault
  )",
                {catalogId, early, late}),
            "data, false, true, 1, 32, Fjord, true, "
            "ZuCatalogService:recordExportP: unacceptable key place");
}

TEST_F(LibraryInScriptsTest, CanDoWithoutWorkers) {
  EXPECT_EQ(run(R"(
    require "ZuCatalogTestUtils"
    local HxWorkerThread = ZuCatalogTestUtils.makeWorkerThreadMock {"Echo"}
    local idle = HxWorkerThread.make "WompaImp"
    return wait(idle:requestP("syncNowP", "x")), (idle:requestB("uploadErrorB"):valueNow())
  )"),
            "data, true, nil");
}

}  // namespace
}  // namespace talvo
