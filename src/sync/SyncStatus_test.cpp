// What users and developers see of the sync.

#include "accounts/ZuUserSettings.h"
#include "catalog/ZuCatCaptions.h"
#include "sync/SyncFixture.h"

namespace talvo {
namespace {

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

struct SyncStatusTest : SyncFixture {
  // Small pages spread the download of a few documents over several answers, so that values
  // between 0 and 1 can be seen.
  SyncStatusTest() : SyncFixture(1, {.folder = {}, .pageSize = 3}) {}

  /// Records the values of a device's behaviour, one on each line.
  struct Told {
    std::string lines;
    AnyBehavior source;
  };
  // The callback keeps a pointer to the lines, so they live on the heap, where moving the
  // unique_ptr doesn't change their address. The result has to go through end(), which closes the
  // source before the lines are freed.
  std::unique_ptr<Told> follow(Device& device, const auto& makeBehavior) {
    auto told = std::make_unique<Told>();
    device.in([&] {
      told->source = makeBehavior(*device.catalog);
      told->source->onDataB([lines = &told->lines](Value first, Value second) {
        *lines += first.toText() + " " + second.toText() + "\n";
      });
    });
    return told;
  }
  void end(Device& device, std::unique_ptr<Told>& told) {
    device.in([&] {
      told->source->close();
      told = nullptr;
    });
  }
  Device& phone = add("phone", ann);
};

TEST_F(SyncStatusTest, TellsHowFarItIs) {
  // Without a connection the imports pile up, and all seven are still waiting when the followers
  // attach.
  phone.process->reachability().set("unreachable");
  for (int i = 10; i < 17; i++) phone.import("20" + std::to_string(i) + "-05-02T08:07:06");
  // Matches the seven imports above and is the total in the expected lines, such as "0 7".
  phone.in([&] { ZuUserSettings::addToPendingUploadCountP(*phone.user, catalogId, 7); });
  settle(10);
  auto status = follow(phone, ZuCatSyncStatus::uploadStatusB);
  auto uploaded = follow(phone, ZuCatSyncStatus::uploadingToZuProgressB);
  auto isUploading = follow(phone, ZuCatSyncStatus::isUploadingToZuB);
  phone.process->reachability().set("wifi");
  settle();
  // The count starts at 7 with the photos, the originals follow with counts from 1 to 7, and the
  // last line is idle with 0.
  EXPECT_THAT(status->lines,
              testing::ContainsRegex("photos 7\n(photos .\n)*(originals [1-7]\n)+idle 0\n$"));
  EXPECT_THAT(uploaded->lines, AllOf(HasSubstr("\n0 7\n0."), EndsWith(" 7\n1 0\n")));
  // An exact match, so a brief return to false between photos and originals would fail here.
  EXPECT_EQ(isUploading->lines, "nil nil\ntrue nil\nfalse nil\n");
  end(phone, status);
  end(phone, uploaded);
  end(phone, isUploading);

  // The next upload begins at 0 again, also if no screen has shown how the one before ended.
  auto import = [&](int count) {
    phone.in([&] { ZuUserSettings::addToPendingUploadCountP(*phone.user, catalogId, count); });
    for (int i = 0; i < count; i++) phone.import("2012-05-02T08:07:06");
  };
  import(3);
  settle();
  // One slow PUT holds the upload near its beginning, while the follower attaches only after the
  // import.
  cloud.faults().add({.method = "PUT", .times = 1, .delay = 20});
  import(2);
  uploaded = follow(phone, ZuCatSyncStatus::uploadingToZuProgressB);
  settle();
  // A total of 2 instead of 5 shows that the three photos uploaded before aren't counted again.
  EXPECT_THAT(uploaded->lines, HasSubstr("0 2\n"));
  end(phone, uploaded);

  Device& tablet = add("tablet", ann);
  auto downloaded = follow(tablet, ZuCatSyncStatus::downloadingFromZuProgressB);
  auto isComplete = follow(tablet, ZuCatSyncStatus::hasCompletedInitialSyncB);
  settle();
  // First the progress is unknown, then come fractions, and at the end 1 with the number of
  // documents.
  EXPECT_THAT(downloaded->lines, testing::ContainsRegex("^(false nil\n)+(0.*\n)+1 [0-9]+\n$"));
  EXPECT_EQ(isComplete->lines, "true nil\nfalse nil\ntrue nil\n");
  end(tablet, downloaded);
  end(tablet, isComplete);
}

TEST_F(SyncStatusTest, MeasuresADownloadByWhatOtherDevicesHaveDownloaded) {
  for (int i = 10; i < 17; i++) phone.import("20" + std::to_string(i) + "-05-02T08:07:06");
  settle();
  const std::string count = R"("download_progress":{")" + catalogId + R"(":50})";
  const std::string account = "/v1.0/accounts/" + ann.id;
  // Makes the service's count 50, far more than the seven photos it has, as if another device had
  // reported it.
  cloud.answer(ann.request("POST", account + "/settings", R"({"talvo":{)" + count + "}}"));
  Device& tablet = add("tablet", ann);
  auto downloaded = follow(tablet, ZuCatSyncStatus::downloadingFromZuProgressB);
  settle();
  // Seven of 50 give 0.14. The idle cycle after that reports 1, whatever the counts are.
  EXPECT_THAT(downloaded->lines, EndsWith("\n0.14 50\n1 50\n"));
  // The tablet's own smaller count must not have replaced the 50 on the service.
  EXPECT_THAT(std::string(cloud.answer(ann.request("GET", account)).body.view()), HasSubstr(count));
  end(tablet, downloaded);

  // The next start of the app continues from there.
  tablet.kill();
  tablet.start();
  downloaded = follow(tablet, ZuCatSyncStatus::downloadingFromZuProgressB);
  settle();
  phone.import("2012-05-02T08:07:06");
  settle();
  // The stored 7 and the new photo give 8 / 50 = 0.16. Counting from nothing would give 1 / 50 =
  // 0.02, which the second matcher rules out.
  EXPECT_THAT(downloaded->lines, AllOf(HasSubstr("\n0.16 50\n"), Not(HasSubstr("\n0.0"))));
  end(tablet, downloaded);
}

TEST_F(SyncStatusTest, ReportsWhatWasRefused) {
  const std::string photo = phone.import("2012-05-02T08:07:06");
  settle();
  auto report = [&] {
    return phone
        .dataOf([&] {
          return ZuCatSyncStatus::DEBUG_generatePhotoStatusReportP(*phone.catalog, photo);
        })
        .toText();
  };
  EXPECT_THAT(report(), HasSubstr("(no status report for this photo)"));
  cloud.faults().add({.method = "PUT",
                      .path = "*/revisions/*",
                      .answer = HttpResponse{.status = 503, .headers = {}, .body = {}}});
  phone.outcomeOf([&] { return ZuCatCaptions::setAssetCaptionP(*phone.catalog, photo, "Fjord"); });
  settle(10);
  // A failed upload leaves a text with its type, id and status in the reports, and a later success
  // erases it.
  EXPECT_THAT(report(), HasSubstr("upload task for asset " + photo));
  EXPECT_THAT(report(), HasSubstr("503"));
  cloud.faults() = {};
  // A document that failed without changing is postponed, so its next attempt needs more time than
  // the first.
  settle(60);
  EXPECT_THAT(report(), HasSubstr("(no status report for this photo)"));
}

}  // namespace
}  // namespace talvo
