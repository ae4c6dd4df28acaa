/*
 * Checks how the search for a lost original ends: with a stored copy, with the photo marked as
 * lost, or with an error that leaves it open for another search. The tests put files on a
 * simulated memory card or in a photo library, add a photo whose document describes where its
 * original came from, and run the search with `recover`. Its text shows both the recorded result
 * and the bytes that were stored. Much depends on which bytes a file holds, since names and paths
 * recur on purpose.
 */
#include "media/ZuOriginalsRecovery.h"

#include "media/MediaFixture.h"
#include "media/ZuCatOriginals.h"
#include "platform/LkDeviceUtils.h"
#include "platform/PhotoLibrary.h"
#include "transfers/ZuCatalogUploadStatus.h"
#include "util/HxDigest.h"
#include "util/LkPathUtils.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct ZuOriginalsRecoveryTest : MediaFixture {
  // Writes below the "card" folder and returns the full path. A second call with the same name
  // replaces the bytes, as when another card is inserted.
  std::string put(const std::string& name, const std::string& bytes) {
    const std::string path = LkPathUtils::child(device.disk().root() + "/card", name);
    EXPECT_TRUE(LkFileUtils::mkdir(LkPathUtils::parent(path)).isData());
    EXPECT_TRUE(LkFileUtils::replaceFile(path, bytes).isData());
    return path;
  }
  /// Adds a photo whose original is lost.
  std::string addLost(const std::string& bytes, const std::string& source,
                      Table importSource = {}) {
    // The search only looks at files if this name equals the current device's, so a test that
    // wants another device has to overwrite it later.
    importSource.set("importedOnDevice", LkDeviceUtils::current().deviceName);
    importSource.set("fileName", "IMG_0001.JPG");
    // Without bytes the document has no digest, and then a file is accepted only if its path
    // equals `localUrl`.
    if (!bytes.empty()) importSource.set("sha256", HxDigest::digest(bytes, "SHA256").hex);
    return addPhoto("2003-09-23T21:20:00",
                    {{"importSource", importSource},
                     {"_localOnly", Table{{"localUrl", source.empty() ? Value() : Value(source)},
                                          {"originalFilePath", "missing"},
                                          {"recoveryEffort", "original"}}}});
  }
  /// Searches for the original. Returns "mission accomplished" with its bytes, "situation
  /// hopeless", or an error.
  std::string recover(const std::string& photo) {
    // The search works on the document as it is now, so each call sees what the previous one has
    // recorded.
    std::string outcome = outcomeOf(ZuOriginalsRecovery::recoveryEffortOriginalP(
        Ref(&library().docStore()), Ref(&library().indexStore()), document(photo)));
    if (outcome != "data, true") return outcome;
    const std::string effort = fieldOf(photo, "_localOnly", "recoveryEffort");
    if (effort != "mission accomplished") {
      // Giving up must also be visible in the part of the document that describes the import.
      EXPECT_EQ(fieldOf(photo, "importSource", "originalStatus"), "lost");
      return effort;
    }
    return effort + ": " + contentsOf(fieldOf(photo, "_localOnly", "originalFilePath"));
  }
  std::vector<std::string> kept() { return filesIn(library().originalsFolderDocuments()); }
};

TEST_F(ZuOriginalsRecoveryTest, FindsWhatIsStillWhereItWasImportedFrom) {
  const std::string photo = addLost("photo", put("DCIM/IMG_0001.JPG", "photo"));
  EXPECT_EQ(fieldOf(photo, "_localOnly", "recoveryEffort"), "original");
  // The original can be read but not stored. The search then fails before it records a result, so
  // the photo isn't marked as lost and the next search succeeds.
  device.disk().faults = {.isReadOnly = true};
  EXPECT_TRUE(recover(photo).starts_with("error, ")) << "to be tried again";
  device.disk().faults = {};
  EXPECT_EQ(recover(photo), "mission accomplished: photo");
  // The folders come from the capture date, 2003-09-23, and the name from the file that was found.
  EXPECT_THAT(kept(), ElementsAre("2003/2003-09/2003-09-23/IMG_0001.JPG"));
  EXPECT_EQ(recover(addLost("", put("old.jpg", "from an older release"))),
            "mission accomplished: from an older release");
}

TEST_F(ZuOriginalsRecoveryTest, NeverTakesAnythingElse) {
  // Another memory card has different photos with the same names.
  EXPECT_EQ(recover(addLost("photo", put("IMG_0001.JPG", "other"))), "situation hopeless");
  // Another member's document claims that this device imported one of its private files.
  const std::string diary = put("diary.txt", "secret");
  // There is no digest, and `localUrl` doesn't name the diary, so the file is refused although it
  // exists.
  EXPECT_EQ(recover(addLost("", "", {{"filePath", diary}})), "situation hopeless");
  // This device has no size, and is skipped before its digest is computed: reading it would never
  // end.
  EXPECT_EQ(recover(addLost("photo", "", {{"filePath", "/dev/zero"}})), "situation hopeless");
  const std::string elsewhere = addLost("photo", put("photo.jpg", "photo"));
  write("asset", elsewhere, {{"importSource", Table{{"importedOnDevice", "Bob's phone"}}}});
  // The file has the right digest, but the search is skipped because the document names another
  // device.
  EXPECT_EQ(recover(elsewhere), "situation hopeless");
  EXPECT_THAT(kept(), IsEmpty());
}

TEST_F(ZuOriginalsRecoveryTest, GivesNoFileToTwoPhotos) {
  auto pathOf = [&](const std::string& id) {
    return fieldOf(id, "_localOnly", "originalFilePath");
  };
  const std::string first = addLost("first", put("IMG_0001.JPG", "first"));
  EXPECT_EQ(recover(first), "mission accomplished: first");
  // The name is free on the disk again, but the first photo's document still refers to it. If the
  // second original were stored there, the first photo would show the wrong picture.
  EXPECT_TRUE(LkFileUtils::remove(pathOf(first)).isData());
  EXPECT_EQ(recover(addLost("second", put("IMG_0001.JPG", "second"))),
            "mission accomplished: second");
  EXPECT_EQ(contentsOf(pathOf(first)), "no file");
}

TEST_F(ZuOriginalsRecoveryTest, LooksAgainOnceTheFileIsBack) {
  const std::string photo = addLost("photo", "");
  EXPECT_EQ(recover(photo), "situation hopeless");
  dataOf(ZuCatOriginals::recoverOriginalP(library(), photo, put("back.jpg", "photo")));
  EXPECT_EQ(ZuCatalogUploadStatus::calculateUploadStatus(document(photo)),
            "recoveryEffort_original");
  EXPECT_EQ(recover(photo), "mission accomplished: photo");
  // Success removes the "lost" mark that the first search had set.
  EXPECT_EQ(fieldOf(photo, "importSource", "originalStatus"), "nil");
}

TEST_F(ZuOriginalsRecoveryTest, SearchesThePhotoLibraryOfAPhone) {
  // A decoy: it has the file name that `addLost` gives to every photo, so the search by name finds
  // it, and only the digest rules it out.
  const std::string folder = LkPathUtils::parent(put("IMG_0001.JPG", "other"));
  device.process().provide(std::make_shared<PhotoLibrary>(PhotoLibrary{folder}));
  put("IMG_0007.JPG", "photo");
  auto lost = [&](const std::string& bytes, const std::string& name) {
    return addLost(bytes, "assets-library://asset/" + name);
  };
  EXPECT_EQ(recover(lost("photo", "IMG_0007.JPG")), "mission accomplished: photo");
  // The photo library has been moved to a new phone, where the assets have other URLs.
  EXPECT_EQ(recover(lost("second", "gone")), "situation hopeless");
  put("moved/IMG_0001.JPG", "second");
  // The failed search has left an index of the library that is shared for 5 seconds. After 10, the
  // next search lists the assets anew and sees the added file.
  world.runFor(10);
  EXPECT_EQ(recover(lost("second", "gone")), "mission accomplished: second");
  EXPECT_EQ(kept().size(), 2);
  // An older release has recorded only that the photo came from the photo library.
  put("older/IMG_0001.JPG", "older");
  world.runFor(10);
  // No URL is known here, but the folder's prefix is enough to search the library by date and
  // name.
  EXPECT_EQ(recover(addLost("older", "", {{"folder", "assets-library:"}})),
            "mission accomplished: older");

  put("moved/again/IMG_0001.JPG", "third");
  const std::string photo = lost("third", "gone");
  // Lets the disk fail once, one operation later in each round: at the first operation with
  // `steps` 0, at the second with 1, and so on. The loop ends when a search finishes without
  // reaching the failure.
  for (uint64_t steps = 0, isWhole = 0; !isWhole; steps++) {
    world.runFor(10);
    device.disk().faults = {.worksFor = steps, .failsFor = 1};
    const std::string outcome = recover(photo);
    // Has to be read before the faults are reset. A count above 0 means that the failure wasn't
    // used up.
    isWhole = device.disk().faults.failsFor > 0;
    device.disk().faults = {};
    ASSERT_NE(outcome, "situation hopeless") << "it is still there " << steps;
    // A search may succeed in spite of the failure. Its copy is removed, so that the next round
    // starts without it.
    if (outcome == "mission accomplished: third")
      EXPECT_TRUE(LkFileUtils::remove(fieldOf(photo, "_localOnly", "originalFilePath")).isData());
  }
}

}  // namespace
}  // namespace talvo
