/*
 * Takes the database away from a phone that still has its original files, and checks that the
 * photos come back from these files. The tests import three pictures, let loseDatabase() kill the
 * app and delete the database before the next start, and give the new app simulated time with
 * settle(). Then they look at rows of the database, files on the disk or requests to the service.
 * Faults and the network are set at exact points, since it matters whether originals or documents
 * reached the service before the loss.
 */
#include "models/ImportUnknownOriginals.h"

#include <filesystem>

#include "models/AppFixture.h"
#include "transfers/WompaMessages.h"

namespace talvo {
namespace {

namespace fs = std::filesystem;

struct ImportUnknownOriginalsTest : AppFixture {
  App phone{*this, "phone", ann};

  std::string folder() {
    return phone.device.process->disk().folders().paths.at("spindaraDocuments") + "/" + catalogId;
  }
  /// Kills the app, and starts it again after `meanwhile`.
  void restart(const auto& meanwhile) {
    // Open models go first, while the process that they belong to still runs.
    phone.device.in([&] { phone.models().clear(); });
    phone.device.kill();
    meanwhile();
    phone.device.start();
    phone.startAnew();
  }
  /// Deletes the library's database. The service has none of its photos.
  void loseDatabase() {
    restart([&] {
      // SQLite's write-ahead log and its index belong to the database, so they go with it. One
      // that isn't there is no error for fs::remove.
      for (const char* ending : {"", "-wal", "-shm"})
        fs::remove(folder() + "/Catalog.zucat/database" + ending);
    });
    phone.device.process->reachability().set("wifi");
  }
  std::vector<std::string> photos() { return phone.device.column("SELECT docId FROM coreInfo"); }
};

TEST_F(ImportUnknownOriginalsTest, ImportsOriginalsAgainThatWaitedForRoomWhileTheAppWasMoved) {
  phone.device.process->reachability().set("unreachable");
  for (int width : {200, 201, 202}) phone.import(width);
  loseDatabase();
  // The import then ends as canceled, not complete. So the list of unknown originals stays for the
  // next start.
  phone.device.process->disk().faults.room = 400 << 20;  // less than an import needs
  settle(300);
  EXPECT_THAT(photos(), testing::IsEmpty());

  restart([&] { phone.device.process->disk().moveHome(); });
  settle(300);
  EXPECT_THAT(photos(), testing::SizeIs(3));
}

TEST_F(ImportUnknownOriginalsTest, ImportsOriginalsAgainWithoutRoomForTwoOfEach) {
  phone.device.process->reachability().set("unreachable");
  for (int width : {200, 201, 202}) phone.import(width);
  loseDatabase();
  settle(60);
  EXPECT_THAT(photos(), testing::SizeIs(3));
  // The import copies a file and then removes the old one. Three files are left, where six would
  // mean that both were kept.
  const auto files = fs::recursive_directory_iterator(phone.device.process->disk().root());
  EXPECT_EQ(std::ranges::count_if(files,
                                  [](const fs::directory_entry& file) {
                                    return file.is_regular_file() &&
                                           file.path().string().find("/Originals/") !=
                                               std::string::npos;
                                  }),
            3);
}

TEST_F(ImportUnknownOriginalsTest, LeavesNothingInTheTrashOfPhotosThatTheServiceKnows) {
  // Only originals are kept from the service, until the fault is removed below.
  const int fault = cloud.faults().add({.method = "PUT", .path = "*/master", .losesRequest = true});
  for (int width : {200, 201, 202}) phone.import(width);
  settle(60);
  loseDatabase();
  settle(900);
  const fs::path trash = phone.device.process->disk().root() + "/home/.local/share/Trash";
  EXPECT_FALSE(fs::exists(trash));
  cloud.faults().remove(fault);
  settle(600);
  EXPECT_THAT(photos(), testing::SizeIs(3));
  EXPECT_THAT(phone.device.column("SELECT docId FROM zuUploadStatus"), testing::IsEmpty());
}

TEST_F(ImportUnknownOriginalsTest, ImportsOriginalsAgainBesideOneThatCantBeRead) {
  phone.device.process->reachability().set("unreachable");
  for (int width : {200, 201, 202}) phone.import(width);
  // Reading this file fails, as on a damaged disk.
  fs::create_symlink("/proc/self/mem", folder() + "/Originals/1.png");
  loseDatabase();
  settle(300);
  // The unreadable file neither becomes a fourth photo nor keeps the other three out.
  EXPECT_THAT(photos(), testing::SizeIs(3));
}

TEST_F(ImportUnknownOriginalsTest, DownloadsNoOriginalThatIsStillThere) {
  auto keepAll = [&] {
    phone.device.in([&] {
      LkPrefs::set("DownloadOriginals", true);
      Catalog::wompa()
          .requestP(WompaMessages::startOriginalsAgent(catalogId, ann.id))
          ->runUntilDone();
    });
  };
  keepAll();
  for (int width : {200, 201, 202}) phone.import(width);
  settle(300);
  // The sync ends after the first search for originals without a photo.
  cloud.faults().add({.method = "GET", .path = "*/updates", .times = 1, .delay = 15});
  int downloads = 0;
  // Counts the answers and leaves them as they are.
  cloud.faults().add(
      {.method = "GET", .path = "*/master", .spoil = [&](HttpResponse&) { downloads++; }});
  loseDatabase();
  // The agent ended with the killed app, so it has to be started again.
  keepAll();
  settle(300);
  EXPECT_EQ(downloads, 0);
  EXPECT_THAT(phone.device.column("SELECT photoId FROM missingOriginals"), testing::IsEmpty());
}

}  // namespace
}  // namespace talvo
