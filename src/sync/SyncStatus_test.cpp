// What users and developers see of the sync.

#include "accounts/ZuUserSettings.h"
#include "catalog/ZuCatCaptions.h"
#include "catalog/ZuCatDeletion.h"
#include "sync/SyncFixture.h"

namespace talvo {
namespace {

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;

struct SyncStatusTest : SyncFixture {
  SyncStatusTest() : SyncFixture(1, {.folder = {}, .pageSize = 3}) {}

  /// Records the values of a device's behaviour, one on each line.
  struct Told {
    std::string lines;
    AnyBehavior source;
  };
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
  phone.process->reachability().set("unreachable");
  for (int i = 10; i < 17; i++) phone.import("20" + std::to_string(i) + "-05-02T08:07:06");
  phone.in([&] { ZuUserSettings::addToPendingUploadCountP(*phone.user, catalogId, 7); });
  settle(10);
  auto status = follow(phone, ZuCatSyncStatus::uploadStatusB);
  auto uploaded = follow(phone, ZuCatSyncStatus::uploadingToZuProgressB);
  auto isUploading = follow(phone, ZuCatSyncStatus::isUploadingToZuB);
  phone.process->reachability().set("wifi");
  settle();
  EXPECT_THAT(status->lines,
              testing::ContainsRegex("photos 7\n(photos .\n)*(originals [1-7]\n)+idle 0\n$"));
  EXPECT_THAT(uploaded->lines, AllOf(HasSubstr("\n0 7\n0."), EndsWith(" 7\n1 0\n")));
  EXPECT_EQ(isUploading->lines, "nil nil\ntrue nil\nfalse nil\n");
  end(phone, status);
  end(phone, uploaded);
  end(phone, isUploading);

  Device& tablet = add("tablet", ann);
  auto downloaded = follow(tablet, ZuCatSyncStatus::downloadingFromZuProgressB);
  auto isComplete = follow(tablet, ZuCatSyncStatus::hasCompletedInitialSyncB);
  settle();
  EXPECT_THAT(downloaded->lines, testing::ContainsRegex("^(false nil\n)+(0.*\n)+1 [0-9]+\n$"));
  EXPECT_EQ(isComplete->lines, "true nil\nfalse nil\ntrue nil\n");
  end(tablet, downloaded);
  end(tablet, isComplete);
}

TEST_F(SyncStatusTest, EndsTheProgressOfANewDeviceWhenEverythingIsThere) {
  std::vector<std::string> photos;
  for (int i = 10; i < 18; i++)
    photos.push_back(phone.import("20" + std::to_string(i) + "-05-02T08:07:06"));
  settle();
  phone.outcomeOf(
      [&] { return ZuCatDeletion::deletePhotosP(*phone.catalog, Table::list({photos[0]})); });
  settle();
  // Earlier releases of the app count what they have sent, too, and never take a count back.
  const std::string account = "/v1.0/accounts/" + ann.id;
  auto set = [&](const std::string& setting) {
    cloud.answer(ann.request("POST", account + "/settings", R"({"talvo":{)" + setting + "}}"));
  };
  set(R"("download_progress":{")" + catalogId + R"(":90})");

  auto progressOf = [&](const char* name) {
    Device& device = add(name, ann);
    auto downloaded = follow(device, ZuCatSyncStatus::downloadingFromZuProgressB);
    settle();
    std::string lines = downloaded->lines;
    end(device, downloaded);
    return lines;
  };
  EXPECT_THAT(progressOf("tablet"), testing::ContainsRegex("\n0[.].* 7\n(0.* 7\n)*1 7\n$"));
  EXPECT_THAT(std::string(cloud.answer(ann.request("GET", account)).body.view()),
              HasSubstr("\"" + catalogId + "\":90"));
  // If there are only earlier releases, their count is better than none.
  set(R"("catalog_sizes":null)");
  EXPECT_THAT(progressOf("laptop"), testing::ContainsRegex("\n0[.].* 90\n(0.* 90\n)*1 7\n$"));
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
  EXPECT_THAT(report(), HasSubstr("upload task for asset " + photo));
  EXPECT_THAT(report(), HasSubstr("503"));
  cloud.faults() = {};
  settle(60);
  EXPECT_THAT(report(), HasSubstr("(no status report for this photo)"));
}

}  // namespace
}  // namespace talvo
