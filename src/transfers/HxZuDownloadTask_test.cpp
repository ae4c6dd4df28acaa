/*
 * Runs download passes against a simulated cloud and checks what they leave in the phone's
 * document store, on its disk and in the context's behaviours. A test puts entries on the service
 * with `serve` or `serveAsset`, or fakes one bad response with `answer`, then runs a single pass
 * with `passOnce` or brings the store up to date with `download`. Several tests move the simulated
 * clock between passes, because a page fetched in advance and the last answer about the catalog
 * are used again only for a short while.
 */
#include "transfers/HxZuDownloadTask.h"

#include "platform/HxPlatformInfo.h"
#include "transfers/FileLocks.h"
#include "transfers/TransfersFixture.h"

namespace talvo {
namespace {

using HxZuDownloadTask::downloadLatestFromZuP;
using testing::ElementsAre;
using testing::HasSubstr;

struct HxZuDownloadTaskTest : TransfersFixture {
  HxZuDownloadTaskTest() : TransfersFixture(4) {}

  /// Returns all documents on the phone by id, without the change counters.
  std::map<std::string, std::string> contents() {
    std::map<std::string, std::string> documents;
    // Pages are read from change counter 1 on, up to 50 documents each, and `continueFrom` of one
    // page is where the next begins. An empty page is the end, so with 11 documents the loop asks
    // twice.
    for (Value from = 1;;) {
      Table page =
          dataOf(store->changedDocsP({{"fromChangeCounter", from}, {"limit", 50}})).table();
      if (page.length() == 0) return documents;
      for (const Value& document : page.items()) {
        Table copy = document.table().copy();
        // The counter depends on how often and in which order documents were written. A download
        // that was interrupted may differ in it although it stored the same documents.
        copy.set("_changeCounter", {});
        documents[copy["_docId"].toText()] = onOneLine(copy);
      }
      from = page["continueFrom"];
    }
  }
  std::string passOnce() { return outcomeOf(downloadLatestFromZuP(context())); }
  /// Returns the path of an original that a photo names.
  std::string namedFile() {
    // The index is asked instead of the document, so this shows whether a file is still referred
    // to after its asset was deleted. The text has the outcome in front: "data, /some/path", or
    // "data, none" if there is no reference.
    return outcomeOf(
        index->queryP("SELECT md5 FROM cacheReferences")->mapDataP([](const Rows& rows) {
          return std::string(rows.empty() ? "none" : rows[0].text(0));
        }));
  }
  /// Makes the service answer the next request for this path with another response.
  void answer(const std::string& path, int status, const std::string& body,
              const HttpHeaders& headers = {}) {
    // The star lets a test give just the end of the path. After one use the entry is spent, and
    // the next request gets the cloud's ordinary answer.
    cloud.faults().add(
        {.path = "*" + path,
         .times = 1,
         .answer = HttpResponse{.status = status, .headers = headers, .body = body}});
  }
};

TEST_F(HxZuDownloadTaskTest, BringsTheCatalog) {
  for (int i = 10; i < 20; i++) serveAsset(i, R"({"caption":"Photo )" + std::to_string(i) + "\"}");
  serve("PUT", "/albums/" + id(20), R"({"name":"Norway"})");
  serve("PUT", "/albums/" + id(20) + "/assets",
        R"({"assets":[{"_id":")" + id(10) + R"(","album_asset_id":")" + id(30) + "\"}]}");
  download();
  EXPECT_EQ(document("asset", 10)["caption"], "Photo 10");
  EXPECT_EQ(document("asset", 19)["caption"], "Photo 19");
  EXPECT_EQ(document("album", 20)["name"], "Norway");
  Table membership = document("album_asset", 30);
  EXPECT_EQ(AlbumAssetFields::asset.in(membership), id(10));
  EXPECT_EQ(document("catalog", 1)["name"], "Ada's Library");
  // False, not absent: absent would mean that the first sync had never begun.
  EXPECT_EQ(dataOf(store->localStateP("isDoingInitialSync")), false);
}

TEST_F(HxZuDownloadTaskTest, TakesNoNotesFromOtherMembers) {
  // Apart from `_brasswickId`, which is expected to be stored like a caption, these are notes that
  // a device keeps for itself. Stored as sent, they would name files on this device or mark the
  // document as deleted.
  const std::string notes = R"("_localOnly":{"originalFilePath":"/etc/passwd",)"
                            R"("proxy":{"filePath":"/home/ada/letter"}},"_deleted":true,"_id":"x",)"
                            R"("_zuCentralRevisionId":"../../x","_brasswickId":"7",)";
  serveAsset(10, "{" + notes + R"("caption":"Hello"})");
  // The first entry has `_id` twice, "x" and then a proper id, and is expected under the later
  // one. The other two, one with an id that looks like a path and one without a type, must not
  // keep it from being stored.
  answer("/updates", 200,
         R"({"updates":[{)" + notes + "\"_id\":\"" + id(20) +
             R"(","type":"album","name":"Hello"},)" + R"({"_id":"../20","type":"album"},{"_id":")" +
             id(21) + R"("}]})");
  passOnce();
  download();
  Table asset = document("asset", 10);
  EXPECT_EQ(asset["caption"], "Hello");
  EXPECT_EQ(asset["_brasswickId"], "7");
  Table album = document("album", 20);
  EXPECT_EQ(album["name"], "Hello");
  for (const Table& each : {asset, album})
    for (const char* note : {"_localOnly", "_deleted", "_id", "_zuCentralRevisionId"})
      EXPECT_TRUE(each[note].isAbsent()) << note;
}

TEST_F(HxZuDownloadTaskTest, ReadsOnAfterAPageThatLeadsNowhere) {
  int number = 10;
  // The links are the start of the feed again, a word that is no URL, and an address on another
  // host. After each of them a new photo still has to arrive.
  for (const std::string& link : {"/v1.0/catalogs/" + catalogId + "/updates", std::string("next"),
                                  std::string("https://elsewhere.example/updates")}) {
    answer("/updates", 200, R"({"updates":[{}],"links":{"next":{"href":")" + link + "\"}}}");
    passOnce();
    serveAsset(number, R"({"caption":"Hello"})");
    download();
    EXPECT_EQ(document("asset", number++)["caption"], "Hello") << link;
  }
  // The service doesn't accept its own link any more.
  serveAsset(number, R"({"caption":"Hello"})");
  // The refusal hits the position that was stored by the passes before. The same download has to
  // get over it and bring the photo.
  answer("/updates", 400, "{}");
  download();
  EXPECT_EQ(document("asset", number)["caption"], "Hello");
}

TEST_F(HxZuDownloadTaskTest, ReadsNoPageFromBeforeAPauseOrAnUpload) {
  // These are downloaded first, so that the passes below are about new photos alone. The first
  // round then uses photos 14 and 15, the second 16 and 17.
  for (int number = 10; number < 14; number++) serveAsset(number);
  download();
  int number = 14;
  for (const bool pauses : {true, false}) {
    serveAsset(number++);
    passOnce();  // the next page is on its way
    // Gives the request for the next page time to finish. That page is now in hand and can't
    // contain the photo that is served next.
    world.runFor(1);
    serveAsset(number, R"({"caption":"Hello"})");
    if (pauses) {
      // After such a pause the page in hand is too old to be used.
      world.runFor(60);
    } else {
      HxZuDownloadTask::discardNextPage();
    }
    // A single pass, since a second one would bring the photo even if this one had used the old
    // page.
    passOnce();
    EXPECT_EQ(document("asset", number++)["caption"], "Hello") << (pauses ? "pause" : "upload");
  }
}

// Photo 10 is in album 20 by membership 30. Photo 11 is in the album by 31 and in space 40 by 41,
// and the album is in the space by 42. Deleting photo 10 may take only membership 30 with it; the
// others go when the space and the album are deleted.
TEST_F(HxZuDownloadTaskTest, DeletesWithFilesAndMemberships) {
  serveAsset(10);
  serveAsset(11);
  serve("PUT", "/albums/" + id(20), R"({"name":"Norway"})");
  serve("PUT", "/albums/" + id(20) + "/assets",
        R"({"assets":[{"_id":")" + id(10) + R"(","album_asset_id":")" + id(30) + R"("},{"_id":")" +
            id(11) + R"(","album_asset_id":")" + id(31) + "\"}]}");
  serve("PUT", "/spaces/" + id(40),
        R"({"resources":[{"type":"asset","_id":")" + id(11) + R"(","space_asset_id":")" + id(41) +
            R"("},{"type":"album","_id":")" + id(20) + R"(","space_album_id":")" + id(42) +
            "\"}]}");
  download();
  sim::Disk& disk = phone->disk();
  const std::string folder = disk.folders().paths.at("spindaraDocuments") + "/";
  // Creates the files. Without them the checks that they are gone would hold in any case.
  for (const char* file : {"original", "latest", "proxy"}) disk.openToAppend(folder + file);
  // The paths are set by an edit on this device, because such notes are not taken from the
  // service.
  edit("asset", 10,
       "{_localOnly = {originalFilePath = \"" + folder +
           "original\", latestOriginal = {filePath = \"" + folder +
           "latest\"}, proxy = {filePath = \"" + folder + "proxy\"}}}");

  serve("DELETE", "/assets/" + id(10));
  download();
  EXPECT_TRUE(Document::isDeleted(document("asset", 10)));
  EXPECT_TRUE(Document::isDeleted(document("album_asset", 30)));
  EXPECT_FALSE(Document::isDeleted(document("album_asset", 31)));
  for (const char* file : {"original", "latest", "proxy"})
    EXPECT_FALSE(disk.attributes(folder + file)) << file;
  // The proxy must be gone from the folder without showing up here: it can be made again, while
  // the original and the latest original stay recoverable in the trash.
  std::vector<std::string> trashed;
  for (const auto& entry : disk.list(*disk.trash(folder) + "/files")) trashed.push_back(entry.name);
  EXPECT_THAT(trashed, testing::UnorderedElementsAre("original", "latest"));

  serve("DELETE", "/spaces/" + id(40));
  serve("DELETE", "/albums/" + id(20));
  download();
  EXPECT_TRUE(Document::isDeleted(document("album_asset", 31)));
  EXPECT_TRUE(Document::isDeleted(document("space_asset", 41)));
  EXPECT_TRUE(Document::isDeleted(document("space_album", 42)));
}

TEST_F(HxZuDownloadTaskTest, KeepsAPhotoThatWasImportedAgainAlsoInAFolderThatWasRenamed) {
  auto mac = std::make_shared<HxPlatformInfo>();
  mac->isMac = true;
  phone->process().provide<HxPlatformInfo>(mac);
  serveAsset(10);
  download();
  // The document names a folder that doesn't exist on this disk. The file lies under the same name
  // in "/Zorva Talvo", and that is the path which has to be referred to once the asset is deleted.
  edit("asset", 10,
       R"({_localOnly = {originalFilePath = "/Zorva Spindara/1", importedAgain = "2999"}})");
  phone->disk().makeFolder("/Zorva Talvo");
  phone->disk().openToAppend("/Zorva Talvo/1");
  serve("DELETE", "/assets/" + id(10));
  download();
  EXPECT_EQ(namedFile(), "data, /Zorva Talvo/1");
}

TEST_F(HxZuDownloadTaskTest, KeepsAPhotoThatWasImportedAgainWhereSomebodyReadsIt) {
  const std::string path = phone->disk().folders().paths.at("spindaraCaches") + "/1";
  phone->disk().openToAppend(path);
  serveAsset(10);
  download();
  edit("asset", 10,
       "{_localOnly = {originalFilePath = \"" + path + R"(", importedAgain = "2999"}})");
  // Somebody holds the file while the deletion arrives, so it has to stay where it is and be
  // referred to by its present path.
  EXPECT_TRUE(FileLocks::current().lock(path, "save"));
  serve("DELETE", "/assets/" + id(10));
  download();
  EXPECT_TRUE(phone->disk().attributes(path));
  EXPECT_EQ(namedFile(), "data, " + path);
}

TEST_F(HxZuDownloadTaskTest, GoesOnWhereItWasKilled) {
  for (int i = 100; i < 110; i++) serveAsset(i, R"({"caption":"Photo"})");
  serve("DELETE", "/assets/" + id(103));
  download();
  const auto undisturbed = contents();
  // Ten photos and the catalog make 11, so the photo that was deleted on the service counts too,
  // as a document marked as deleted.
  EXPECT_EQ(undisturbed.size(), 11);  // with the catalog's own document

  // The disk fails after 0, 7, 14 and so on up to 399 steps, so the interruption falls into many
  // different places of a pass. Each round has a phone name of its own and thus starts with an
  // empty store.
  for (uint64_t steps = 0; steps < 400; steps += 7) {
    SCOPED_TRACE(steps);
    killPhone();
    const std::string name = "phone " + std::to_string(steps);
    startPhone(name);
    phone->disk().faults = {.worksFor = steps};
    // The outcomes are ignored, since a pass may fail anywhere once the disk has stopped working.
    for (int pass = 0; pass < 4; pass++) passOnce();
    killPhone();
    // The same name brings back the phone with whatever it had stored when it was killed.
    startPhone(name);
    download();
    ASSERT_EQ(contents(), undisturbed);
  }
}

TEST_F(HxZuDownloadTaskTest, TellsWhyItFails) {
  // `outcome` is only the beginning of the expected text, and "nil" stands for an absent value.
  // The cases differ in small things: a 404 means that the catalog is gone only with the result
  // code in its header, a 403 without a readable code gives true as the access error, and a 200
  // whose body is no JSON is an error that leaves the behaviours as they were.
  const struct {
    int status;
    const char* body;
    const char* outcome;
    const char* accessError;
    const char* storeLink;
    bool exists, isAvailable;
    HttpHeaders headers = {};
  } cases[] = {
      {403, R"({"code":4300})", "error, 403,4300,, table", "4300", "nil", true, true},
      {403, R"({"code":4999,"links":{"/rels/client_app":{"href":"https://store"}}})",
       "error, 403,4999,https://store, table", "4999", "https://store", true, true},
      {403, "no", "error, no, table", "true", "nil", true, true},
      {404, "{}", "error, {}, table", "false", "nil", false, true, {{"X-Result-Code", "1000"}}},
      {404, "<html>", "error, <html>, table", "false", "nil", true, true},
      {503, "", "error, , table", "false", "nil", true, false},
      {200, "<html>", "error", "false", "nil", true, true},
  };
  // A pass makes three kinds of requests, for the catalog, its users and the feed. A failure has
  // to be told in the same way whichever of them it hits.
  for (const char* path : {"", "/users", "/updates"}) {
    for (const auto& each : cases) {
      SCOPED_TRACE(path + std::to_string(each.status) + each.body);
      // Long enough for the pass to ask for the catalog again instead of relying on the last
      // answer.
      world.runFor(6);
      answer("/" + catalogId + path, each.status, each.body, each.headers);
      HxZuDownloadTask::Context context = this->context();
      EXPECT_THAT(outcomeOf(downloadLatestFromZuP(context)), testing::StartsWith(each.outcome));
      EXPECT_EQ(context.accessErrorB->valueNow().toText(), each.accessError);
      EXPECT_EQ(context.storeLinkB->valueNow().toText(), each.storeLink);
      EXPECT_EQ(context.existsOnZuB->valueNow(), each.exists);
      EXPECT_EQ(context.serviceAvailableB->valueNow(), each.isAvailable);
      // A failed pass must not leave a position in the feed, or the next one would skip what was
      // never stored.
      EXPECT_TRUE(dataOf(store->localStateP("zuNextUpdatesLink")).isAbsent());
    }
  }
  world.runFor(6);
  answer("/" + catalogId, 404, "{}", {{"X-Result-Code", "1000"}});
  HxZuDownloadTask::Context context = this->context();
  outcomeOf(downloadLatestFromZuP(context));
  EXPECT_EQ(context.existsOnZuB->valueNow(), false);
  // Uses the same context on purpose. In a new one `existsOnZuB` is true from the start, which
  // would not show that a successful pass sets it back.
  outcomeOf(downloadLatestFromZuP(context));
  EXPECT_EQ(context.existsOnZuB->valueNow(), true);
}

TEST_F(HxZuDownloadTaskTest, IsInItsFirstSyncUntilTheFeedHasNothingMore) {
  for (int i = 10; i < 15; i++) serveAsset(i);
  // An earlier version of the app has begun the sync, but has never read the lists beside the feed.
  dataOf(store->setLocalStateP("isDoingInitialSync", true));
  dataOf(store->setLocalStateP("zuNextUpdatesLink",
                               context().catalogUrl + "/updates?updated_since=2001-01-01"));
  passOnce();
  // One pass doesn't reach the end of the feed here, so the state has to stay true.
  EXPECT_EQ(dataOf(store->localStateP("isDoingInitialSync")), true);
  download();
  EXPECT_EQ(dataOf(store->localStateP("isDoingInitialSync")), false);
}

TEST_F(HxZuDownloadTaskTest, AsksForTheCatalogOnceInAWhile) {
  serveAsset(10);
  // Forgets the requests made so far, so that the counts below are those of this download.
  cloud.served().clear();
  download();
  auto count = [&](const std::string& path) {
    return std::ranges::count_if(cloud.served(), [&](const cloud::Served& served) {
      // A URL with a query doesn't end with the path. For "/updates" this counts requests for the
      // start of the feed, not those for later pages.
      return served.request.url.ends_with(path);
    });
  };
  EXPECT_EQ(count(catalogId), 1);
  EXPECT_EQ(count("/users"), 1);
  EXPECT_EQ(count("/updates"), 1);
  world.runFor(6);
  passOnce();
  EXPECT_EQ(count(catalogId), 2);
}

TEST_F(HxZuDownloadTaskTest, ReloadsADocument) {
  serveAsset(10, R"({"caption":"Fjord"})");
  const std::string url = context().catalogUrl + "/assets/" + id(10);
  EXPECT_THAT(outcomeOf(HxZuDownloadTask::reloadDocumentP(context(), "asset", url)),
              HasSubstr("data"));
  EXPECT_EQ(document("asset", 10)["caption"], "Fjord");
  // The added digit makes it the URL of a document that doesn't exist.
  EXPECT_THAT(outcomeOf(HxZuDownloadTask::reloadDocumentP(context(), "asset", url + "0")),
              HasSubstr("error"));
  // The request itself succeeds here, but without an id there is nothing to store the document
  // under, so it has to end as an error.
  answer("/assets/" + id(10), 200, "{}");
  EXPECT_EQ(outcomeOf(HxZuDownloadTask::reloadDocumentP(context(), "asset", url)),
            "error, The service sent a document without an id");
}

}  // namespace
}  // namespace talvo
