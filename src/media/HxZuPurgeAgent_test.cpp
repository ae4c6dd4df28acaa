/*
 * Checks what a purge leaves behind, by running it in a simulated world. A test lays out originals
 * and previews through the fixture's helpers, sets the free room of the simulated disk, and
 * enables purging for the catalog or asks for everything to be purged. It then lets simulated time
 * pass and compares the files, cache entries and document fields that remain. The files on disk,
 * the photos' documents and the service's copies are set up separately, so a test can make one
 * contradict another.
 */
#include "media/HxZuPurgeAgent.h"

#include "catalog/ZuCatCache.h"
#include "docstore/overlay/OverlayDatabase.h"
#include "media/HxZuFileLock.h"
#include "media/MediaFixture.h"
#include "runtime/cache/LkDataCache.h"
#include "util/HxDigest.h"
#include "util/LkData.h"
#include "util/LkPathUtils.h"
#include "util/LkPrefs.h"

namespace talvo {
namespace {

using namespace WompaMessages;
using testing::ElementsAre;
using testing::IsEmpty;

// In bytes, like HxZuPurgeSettings::purgeThreshold(), which is 2000 of these. The tests choose
// their free room relative to that.
constexpr uint64_t kMebibyte = 1 << 20;

struct HxZuPurgeAgentTest : MediaFixture {
  /// Adds a photo with an original that the service has, too. The file is in the caches folder, or
  /// at `path` if that is given. The photo's document contains the size `mebibytes`, whatever the
  /// size of the file.
  std::string addOriginal(const std::string& name, int epoch, uint64_t mebibytes,
                          std::string path = {}) {
    if (path.empty()) path = library().originalsFolderCaches() + "/" + name;
    // The file's content is its own name, and the link below gets the same text. That lets a test
    // recognise a moved file by its content, and make the service's copy differ by replacing it.
    EXPECT_TRUE(LkFileUtils::replaceFile(path, name).isData());
    const bool isInCaches = path.starts_with(library().originalsFolderCaches());
    const std::string photo =
        addPhoto("2012-05-02T08:07:06",
                 {{"_localOnly", Table{{"originalFilePath", path},
                                       {"original", Table{{"epoch", epoch},
                                                          {"size", mebibytes * kMebibyte},
                                                          {"isInCacheFolder", isInCaches}}}}}});
    link(photo, "/rels/master", "/" + name, name);
    return photo;
  }
  // The key is the MD5 of the text, so equal texts share one entry in the cache and different
  // texts get one each. No photo refers to the entry until showPreview writes the key into a
  // document.
  std::string storePreview(const std::string& text) {
    const std::string md5 = HxDigest::digest(text, "MD5").hex;
    dataOf(library().docStore().dataCache()->putP(md5, LkData::make(text)));
    return md5;
  }
  // Changes the photo's document only. The caller has to store the preview first, because
  // storePreview returns the key.
  void showPreview(const std::string& photo, const std::string& md5, int epoch) {
    write("asset", photo,
          {{"_localOnly", Table{{"preview", Table{{"md5", md5}, {"epoch", epoch}}}}}});
  }
  // The expectations below count files in subfolders, too, but not the folders themselves.
  std::vector<std::string> originalsInCaches() {
    return filesIn(library().originalsFolderCaches());
  }
};

// Three originals must outlast a purge whatever their age: one that is locked, one with a pending
// revision and one whose upload has begun. The last two are also the largest, so deleting by size
// alone would take them first.
TEST_F(HxZuPurgeAgentTest, DeletesWhatWasUsedLeastLatelyWhenTheDiskGetsFull) {
  addOriginal("old and large", 1, 60);
  addOriginal("old", 1, 30);
  addOriginal("less old", 2, 20);
  addOriginal("used lately", 3, 50);
  const std::string locked = addOriginal("locked", 1, 5);
  const std::string unsent = addOriginal("unsent", 1, 900);
  write("asset", unsent, {{"_localOnly", Table{{"original", Table{{"revId", "pending"}}}}}});
  const std::string onItsWay = addOriginal("on its way", 1, 800);
  write("asset", onItsWay,
        {{"_localOnly", Table{{"chunkedUpload", Table{{"assemblyUrl", "/x"}}}}}});
  auto lock = make<HxZuFileLock>(library(), library().originalsFolderCaches() + "/locked");
  // Waits until the lock is granted. Otherwise the purge could reach the file before the lock
  // does.
  EXPECT_TRUE(dataOf(lock->lockedFilePathP()).isText());

  // 2100 MiB is above the threshold of 2000, so even an enabled agent has to leave all seven files
  // alone.
  device.disk().faults = {.room = 2100 * kMebibyte};
  ZuCatCache::setPurgeEnabled(library(), true);
  world.runFor(30);
  EXPECT_EQ(originalsInCaches().size(), 7) << "there is room enough";
  // Now 100 MiB are missing. The unprotected files of 60 and 30 MiB make up 90, and the one of 20
  // brings that to 110.
  device.disk().faults = {.room = 1900 * kMebibyte};
  world.runFor(40);
  EXPECT_THAT(originalsInCaches(), ElementsAre("locked", "on its way", "unsent", "used lately"));
  // A locked original also keeps its entry in the photo's document, not just its file.
  EXPECT_EQ(fieldOf(locked, "_localOnly", "original", "epoch"), "1");
  // Once the lock is gone, the file is as old as those deleted before, and a later round has to
  // take it without being asked again.
  lock->close();
  world.runFor(80);
  EXPECT_THAT(originalsInCaches(), ElementsAre("on its way", "unsent", "used lately"));
}

// On a full disk, the data cache can't even be opened.
TEST_F(HxZuPurgeAgentTest, MakesRoomOnADiskWithoutAny) {
  addOriginal("old", 1, 50);
  addOriginal("used lately", 2, 50);
  // Makes sure that both originals are in the index while there is still room. The next test
  // covers the opposite order.
  EXPECT_EQ(rowsOf("SELECT count(*) FROM cacheReferences WHERE hasUploaded"), "2");
  device.disk().faults = {.room = 0};
  ZuCatCache::setPurgeEnabled(library(), true);
  world.runFor(30);
  // Even with no room at all, the original with the later epoch is expected to stay.
  EXPECT_THAT(originalsInCaches(), ElementsAre("used lately"));
}

// Here purging is enabled first and the originals come later, so the agent meets a full disk with
// an index that doesn't know them.
TEST_F(HxZuPurgeAgentTest, MakesRoomAlsoWhenTheIndexNeedsSomeFirst) {
  ZuCatCache::setPurgeEnabled(library(), true);
  world.runFor(30);
  addOriginal("old", 1, 50);
  const std::string last = addOriginal("used lately", 2, 50);
  // Reads the document rather than the index, to show that the photo is complete although the
  // index lags behind.
  EXPECT_EQ(fieldOf(last, "_localOnly", "original", "epoch"), "2") << "not in the index yet";
  device.disk().faults = {.room = 0};
  world.runFor(50);
  EXPECT_THAT(originalsInCaches(), ElementsAre("used lately"));
}

// By their documents, the twelve stuck originals have 1200 MiB, more than the 1000 that are
// missing. An agent that counted them as freed, or that tried the same ones again and again, would
// never get to "old".
TEST_F(HxZuPurgeAgentTest, MakesRoomAlsoBehindFilesThatCantBeDeleted) {
  for (int i = 0; i < 12; i++) {
    const std::string name = "stuck " + std::to_string(i);
    const std::string stuck = library().originalsFolderCaches() + "/" + name;
    addOriginal(name, 1, 100);
    // Puts a folder with something in it where the file was, so that deleting the path as a file
    // fails. The document still names the path.
    EXPECT_TRUE(LkFileUtils::remove(stuck).isData());
    EXPECT_TRUE(LkFileUtils::mkdir(stuck + "/folder").isData());
  }
  addOriginal("old", 1, 50);
  addOriginal("used lately", 2, 50);
  // This original lies in the documents folder. It is expected to turn up in the caches folder,
  // because the service has it, and to be purged from there by purgeAll below.
  const std::string sent = library().originalsFolderDocuments() + "/sent";
  addOriginal("sent", 2, 50, sent);
  device.disk().faults = {.room = 1000 * kMebibyte};
  ZuCatCache::setPurgeEnabled(library(), true);
  world.runFor(100);
  EXPECT_THAT(originalsInCaches(), ElementsAre("sent", "used lately"));
  purgeAll();
  world.runFor(100);
  EXPECT_THAT(originalsInCaches(), IsEmpty());
}

// The film's 900 MiB would cover the missing 500 alone, but it is locked. The agent has to go on
// to the next old file instead of waiting for the lock.
TEST_F(HxZuPurgeAgentTest, MakesRoomWhileSomebodyReadsALargeFile) {
  addOriginal("film", 1, 900);
  addOriginal("old", 1, 50);
  addOriginal("used lately", 2, 50);
  auto lock = make<HxZuFileLock>(library(), library().originalsFolderCaches() + "/film");
  device.disk().faults = {.room = 1500 * kMebibyte};
  ZuCatCache::setPurgeEnabled(library(), true);
  world.runFor(30);
  EXPECT_THAT(originalsInCaches(), ElementsAre("film", "used lately"));
  lock->close();
}

TEST_F(HxZuPurgeAgentTest, TheRoomOfPreviewsGoesBackToTheDisk) {
  for (int i = 0; i < 10; i++) {
    const std::string photo = addPhoto("2012-05-02T08:07:06");
    link(photo, "/rels/rendition_type/1024", "/preview", "preview");
    // A different letter for each photo gives ten different keys. With equal texts, the cache
    // would hold a single preview of 1 MiB.
    showPreview(photo, storePreview(std::string(1 << 20, static_cast<char>('a' + i))), 1);
  }
  const std::string file = dataOf(library().docStore().dataCache()->pathP()).toText() + "/blobs";
  // Measures the file that holds the blobs. Deleting entries isn't enough for this test: the file
  // itself has to shrink, from more than 5 MiB to less than 1.
  EXPECT_GT(LkFileUtils::fileAttributesAtPath(file)->fileSize, 5 * kMebibyte);
  purgeAll();
  world.runFor(60);
  EXPECT_LT(LkFileUtils::fileAttributesAtPath(file)->fileSize, kMebibyte);
}

// Two photos show the same cached preview, but only `sent` has a link from which it could be
// loaded again. The copy's preview would be lost if the shared entry went.
TEST_F(HxZuPurgeAgentTest, ACopysRenditionsStay) {
  const std::string sent = addPhoto("2012-05-02T08:07:06"), copy = addPhoto("2012-05-02T08:07:06");
  const std::string shared = storePreview("shared"), own = storePreview("own");
  link(sent, "/rels/rendition_type/1024", "/preview", "shared");
  showPreview(sent, shared, 1);
  showPreview(copy, shared, 1);
  const std::string other = addPhoto("2012-05-02T08:07:06");
  link(other, "/rels/rendition_type/1024", "/own", "own");
  showPreview(other, own, 1);
  purgeAll();
  world.runFor(60);
  // The purge removes the reference from the document of `sent`, while the entry stays for the
  // copy. The preview "own" has no second user, so its entry goes.
  EXPECT_EQ(fieldOf(sent, "_localOnly", "preview"), "nil");
  EXPECT_EQ(fieldOf(copy, "_localOnly", "preview", "md5"), shared);
  EXPECT_TRUE(hasPreview(shared));
  EXPECT_FALSE(hasPreview(own));
}

// No photo refers to either preview at first, so the agent can't tell an abandoned one from one
// whose photo is about to be written. Both have to survive the first purge. A later one takes what
// still has no photo.
TEST_F(HxZuPurgeAgentTest, WhatIsJustBeingImportedStaysWhenAllIsPurged) {
  for (int i = 0; i < 250; i++) addOriginal("original " + std::to_string(i), 3, 1);
  const std::string forgotten = storePreview("forgotten"), fresh = storePreview("fresh");
  auto isPurging = Catalog::wompa().requestB(isNowOrWillBePurgingB(catalogId));
  auto isEnabled = Catalog::wompa().requestB(purgeEnabledB(catalogId));
  purgeAll();
  // Gives the request time to reach the agent. Without this, the value could still be false from
  // before the purge, and the wait below would end at once.
  world.runFor(1);
  EXPECT_EQ(isPurging->valueNow(), true);
  EXPECT_TRUE(world.runUntil([&] { return isPurging->valueNow() == false; }, 60));
  EXPECT_THAT(originalsInCaches(), IsEmpty());
  EXPECT_TRUE(hasPreview(fresh)) << "its photo comes in a moment";
  world.runFor(1);
  // Purging everything must not switch on the regular purge.
  EXPECT_EQ(isEnabled->valueNow(), false) << "it isn't the current catalog";

  // From here on, a document refers to `fresh`, which is what sets it apart from `forgotten`.
  showPreview(addPhoto("2012-05-02T08:07:06"), fresh, 1);
  ZuCatCache::setPurgeEnabled(library(), true);
  world.runFor(150);
  EXPECT_TRUE(hasPreview(fresh));
  EXPECT_FALSE(hasPreview(forgotten));
  isPurging->close();
  isEnabled->close();
}

// Drives an agent directly, without the manager's messages, and so has to close it itself.
TEST_F(HxZuPurgeAgentTest, EndsWhenNobodyWantsAllPurgedAnyMore) {
  for (int i = 0; i < 150; i++) addOriginal(std::to_string(i), 3, 1);
  auto agent = make<HxZuPurgeAgent>(catalogId);
  EXPECT_EQ(outcomeOf(agent->purgeFinishedP()), "data, true") << "nobody wants it yet";
  agent->setPurgeAllEnabled();
  // Taken while the purge is wanted, so it is still pending. It has to resolve when the wish is
  // withdrawn, not when the files are gone.
  const auto finished = agent->purgeFinishedP();
  EXPECT_TRUE(world.runUntil([&] { return originalsInCaches().size() < 150; }, 60));
  agent->setPurgeAllDisabled();
  EXPECT_EQ(outcomeOf(finished), "data, true");
  world.runFor(200);
  // Of 150 originals, 100 go in the session that had begun, and no second one follows for the
  // other 50.
  EXPECT_EQ(originalsInCaches().size(), 50) << "a session goes to its end";
  agent->close();
}

// Deleting 26 originals takes a while, and the agent has to notice a change to a document that
// comes in between.
TEST_F(HxZuPurgeAgentTest, AnOriginalStaysThatTheServiceHasLostMeanwhile) {
  std::map<std::string, std::string> photos;  // by name
  for (char name = 'A'; name <= 'Z'; name++)
    photos[std::string(1, name)] = addOriginal(std::string(1, name), 1, 1);
  purgeAll();
  // Stops as soon as the first file is gone, so that the purge is under way but not done. The name
  // is then taken from the files that are left; it is also the key of the photo in `photos`.
  EXPECT_TRUE(world.runUntil([&] { return originalsInCaches().size() < photos.size(); }, 60));
  const std::string only = originalsInCaches().back();
  write("asset", photos[only],
        {{"_serverProvidedMetadata",
          Table{{"links", Table{{"/rels/master", Table{{"invalid", true}}}}}}}});
  world.runFor(60);
  EXPECT_THAT(originalsInCaches(), ElementsAre(only));
}

TEST_F(HxZuPurgeAgentTest, AnOriginalStaysThatTheServiceLosesWhileItIsAskedAboutAnother) {
  for (const char* name : {"lost", "without an answer"}) addOriginal(name, 1, 1);
  world.network().fate = [](const HttpRequest& request) {
    using Fate = sim::Network::Fate;
    // With `answerLost`, the request has no answer for the agent, so the service never confirms
    // that original.
    return request.url.ends_with("answer") ? Fate::answerLost : Fate::arrives;
  };
  purgeAll();
  EXPECT_TRUE(world.runUntil([&] { return !requests.empty(); }));
  world.runFor(1);
  // The service loses the file after the asking has begun. An answer from before that mustn't be
  // enough to delete the only copy.
  files.erase("/lost");
  world.runFor(100);
  EXPECT_THAT(originalsInCaches(), testing::UnorderedElementsAre("lost", "without an answer"));
}

TEST_F(HxZuPurgeAgentTest, EndsSoonAfterTheNetworkHasStoppedAnswering) {
  for (int i = 0; i < 20; i++) addOriginal(std::to_string(i), 1, 1);
  // The lambda counts down its own copy of `answers`, hence `mutable`. The first 19 requests
  // arrive, and the answers to all later ones are lost.
  world.network().fate = [answers = 19](const HttpRequest&) mutable {
    return answers-- > 0 ? sim::Network::Fate::arrives : sim::Network::Fate::answerLost;
  };
  auto isPurging = Catalog::wompa().requestB(isNowOrWillBePurgingB(catalogId));
  purgeAll();
  world.runFor(1);
  EXPECT_EQ(isPurging->valueNow(), true);
  world.runFor(150);
  // The purge has to give up rather than wait for each remaining original in turn.
  EXPECT_EQ(isPurging->valueNow(), false);
  isPurging->close();
}

TEST_F(HxZuPurgeAgentTest, AnOriginalStaysOfWhichTheServiceHasOnlyAPart) {
  addOriginal("whole", 1, 1);
  addOriginal("cut off", 1, 1);
  // The service answers for this file, too, but with 3 bytes instead of the 7 of "cut off". That
  // it has something under the link isn't enough.
  files["/cut off"] = "cut";
  purgeAll();
  world.runFor(60);
  EXPECT_THAT(originalsInCaches(), ElementsAre("cut off"));
}

TEST_F(HxZuPurgeAgentTest, OriginalsStayOnceTheUserWantsToKeepThem) {
  for (int i = 0; i < 30; i++) addOriginal(std::to_string(i), 1, 1);
  purgeAll();
  EXPECT_TRUE(world.runUntil([&] { return originalsInCaches().size() < 30; }, 60));
  const size_t left = originalsInCaches().size();
  // Changes the preference in the middle of a purge. A deletion that had begun may still finish,
  // so one file fewer than `left` is allowed.
  LkPrefs::set("DownloadOriginals", true);
  world.runFor(60);
  EXPECT_GE(originalsInCaches().size() + 1, left) << "one was just being deleted";
}

// These photos have their file under `latestOriginal` instead of `original`, and both link to the
// same copy. All three contents have 4 bytes, so the size can't tell the lost one apart; its link
// is marked as invalid.
TEST_F(HxZuPurgeAgentTest, ANewerMasterStaysThatTheServiceHasLost) {
  files["/new"] = "sent";
  for (const char* name : {"sent", "lost"}) {
    const std::string path = library().originalsFolderCaches() + "/" + name;
    EXPECT_TRUE(LkFileUtils::replaceFile(path, name).isData());
    const std::string photo = addPhoto(
        "2012-05-02T08:07:06",
        {{"_localOnly",
          Table{{"latestOriginal",
                 Table{{"filePath", path}, {"isInCacheFolder", true}, {"zuUrl", "/new"}}}}}});
    // The comparison goes through Value because `name` is a plain pointer: comparing it with a
    // literal would compare addresses, not text.
    write("asset", photo,
          {{"_serverProvidedMetadata",
            Table{{"links", Table{{"/rels/master", Table{{"href", "https://photos.example/new"},
                                                         {"invalid", name == Value("lost")}}}}}}}});
  }
  purgeAll();
  world.runFor(60);
  EXPECT_THAT(originalsInCaches(), ElementsAre("lost"));
}

// The move to the caches folder waits for three things: both locks have to be closed, and the user
// must not want to keep originals. The test lifts them one after another and checks after each
// that the file is still in place.
TEST_F(HxZuPurgeAgentTest, OriginalsThatTheServiceHasMoveToWhereTheyMayBePurged) {
  const std::string path = library().originalsFolderDocuments() + "/2012/photo.jpg";
  EXPECT_TRUE(LkFileUtils::mkdir(LkPathUtils::parent(path)).isData());
  const std::string photo = addOriginal("photo.jpg", 1, 1, path);
  auto lock = make<HxZuFileLock>(library(), path), other = make<HxZuFileLock>(library(), path);
  auto late = make<HxZuFileLock>(library(), path + "x");
  // A lock on a path without a file fails instead of waiting for one.
  EXPECT_EQ(outcomeOf(late->lockedFilePathP()), "error, File no longer exists");
  late->close();
  ZuCatCache::setPurgeEnabled(library(), true);
  world.runFor(30);
  lock->close();
  world.runFor(80);
  EXPECT_EQ(contentsOf(path), "photo.jpg") << "somebody else still reads it";
  LkPrefs::set("DownloadOriginals", true);
  other->close();
  world.runFor(80);
  EXPECT_EQ(contentsOf(path), "photo.jpg") << "the user wants to keep it";
  LkPrefs::set("DownloadOriginals", false);
  world.runFor(80);
  EXPECT_EQ(contentsOf(path), "no file");
  // The path below the originals folder, with its subfolder "2012", stays the same. The photo's
  // document has to follow the move, or it would point to a file that is gone.
  const std::string now = library().originalsFolderCaches() + "/2012/photo.jpg";
  EXPECT_EQ(contentsOf(now), "photo.jpg");
  EXPECT_EQ(fieldOf(photo, "_localOnly", "originalFilePath"), now);
  EXPECT_EQ(fieldOf(photo, "_localOnly", "original", "isInCacheFolder"), "true");
}

TEST_F(HxZuPurgeAgentTest, OriginalsThatCantMoveDontKeepTheOthers) {
  const std::string documents = library().originalsFolderDocuments();
  EXPECT_TRUE(LkFileUtils::mkdir(documents + "/stuck").isData());
  for (int i = 0; i < 12; i++) {
    const std::string name = "stuck/" + std::to_string(i);
    addOriginal(name, 1, 1, documents + "/" + name);
  }
  // A plain file has the name of the folder that the twelve originals need, so none of them can
  // move. "photo" needs no subfolder and must get through.
  const std::string inTheWay = library().originalsFolderCaches() + "/stuck";
  EXPECT_TRUE(LkFileUtils::replaceFile(inTheWay, "no folder").isData());
  addOriginal("photo", 1, 1, documents + "/photo");
  ZuCatCache::setPurgeEnabled(library(), true);
  world.runFor(100);
  EXPECT_THAT(originalsInCaches(), ElementsAre("photo", "stuck"));
  EXPECT_TRUE(LkFileUtils::remove(inTheWay).isData());
  world.runFor(200);
  // With the obstacle gone, the twelve are tried again: 12 and "photo" make 13.
  EXPECT_EQ(originalsInCaches().size(), 13);
}

// The files are on the disk, but no document names them. During the initial sync the agent leaves
// them alone. Afterwards it matches them to documents by digest and records those in the documents
// folder that nobody claims.
TEST_F(HxZuPurgeAgentTest, GivesOriginalsBackAfterTheirDocumentsWereLost) {
  const std::string folder = library().originalsFolderDocuments() + "/2012";
  EXPECT_TRUE(LkFileUtils::mkdir(folder).isData());
  for (const char* name : {"photo", "never uploaded"})
    EXPECT_TRUE(LkFileUtils::replaceFile(folder + "/" + name + ".jpg", name).isData());
  const std::string deleted = library().originalsFolderCaches() + "/deleted elsewhere.jpg";
  EXPECT_TRUE(LkFileUtils::replaceFile(deleted, "deleted elsewhere").isData());
  ZuCatCache::setPurgeEnabled(library(), true);
  world.runFor(1000);
  EXPECT_EQ(filesIn(folder).size(), 2) << "the sync may bring their documents";
  const std::string photo = std::string(32, 'a');
  // The digest is that of the file's content, "photo". The document has no path, so this is the
  // only thing that connects the two.
  write("asset", photo,
        {{"importSource", Table{{"sha256", HxDigest::digest("photo", "SHA256").hex}}}});
  outcomeOf(library().docStore().setLocalStateP("isDoingInitialSync", false));
  world.runFor(1000);
  EXPECT_EQ(fieldOf(photo, "_localOnly", "originalFilePath"), folder + "/photo.jpg");
  const Value unknown =
      dataOf(library().docStore().localStateP(OverlayDatabase::kUnknownOriginals));
  // The original in the caches folder isn't listed, although no document claims it either.
  EXPECT_EQ(unknown.table().length(), 1);
  EXPECT_EQ(unknown.table()[1], folder + "/never uploaded.jpg");
}

// A deleted photo's file stays if there was no room for it in the trash.
TEST_F(HxZuPurgeAgentTest, DoesntBringDeletedPhotosBackAfterAnUpdate) {
  DocumentStore& documents = library().docStore();
  // Ends the initial sync first, since the agent would otherwise still wait for documents, as in
  // the test above.
  outcomeOf(documents.setLocalStateP("isDoingInitialSync", false));
  outcomeOf(
      documents.setLocalStateP(OverlayDatabase::kUnknownOriginals, OverlayDatabase::kOnlyMoved));
  const std::string folder = library().originalsFolderDocuments() + "/2012";
  EXPECT_TRUE(LkFileUtils::mkdir(folder).isData());
  EXPECT_TRUE(LkFileUtils::replaceFile(folder + "/deleted.jpg", "deleted").isData());
  ZuCatCache::setPurgeEnabled(library(), true);
  world.runFor(1000);
  // With `kOnlyMoved` as the state beforehand, the leftover file isn't recorded as unknown: the
  // result is false and not a table of paths.
  EXPECT_EQ(dataOf(documents.localStateP(OverlayDatabase::kUnknownOriginals)), false);
}

}  // namespace
}  // namespace talvo
