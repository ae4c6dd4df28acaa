/*
 * Uploads photos from a simulated phone to a simulated service and compares the requests that
 * arrive with an expected sequence, written as one line of steps. importLarge brings a photo to
 * the point where only its original is missing, and finish carries on to the end and returns the
 * steps. Most tests set the part size to 1000 bytes, so small files already need several parts.
 * Faults and lost answers are injected between the two calls.
 */
#include "transfers/ZuCentralChunkedUpload.h"

#include "runtime/HxCapabilities.h"
#include "transfers/UploadFixture.h"

namespace talvo {
namespace {

using testing::ElementsAre;

struct ZuCentralChunkedUploadTest : UploadFixture {
  /// Adds a photo of at least this size, of which the service lacks only the original.
  void importLarge(size_t size) {
    std::string original = jpeg("");
    // Appends the squares 0, 1, 4, 9 and so on, so the parts differ and a mixed-up order would
    // show in the hash that finish compares.
    for (size_t i = 0; original.size() < size; i++) original += std::to_string(i * i);
    original.resize(size);
    import(++photo, original);
    // Several rounds are needed, because fields and renditions go before the original. The limit
    // keeps a stuck upload from looping for ever.
    for (int i = 0; i < 5 && statusOf("asset", photo) != "notUploadedStage2-original"; i++) {
      upload("asset", photo);
      download();
    }
    // Drops the requests made so far, so that finish reports only those for the original.
    cloud.served().clear();
  }
  /// Goes on until the service has the original. Returns the requests: "start", the numbers of
  /// parts, "finish", "HEAD" and "DELETE", or "whole", each with its status unless that is a
  /// success.
  std::string finish() {
    for (int i = 0; i < 20 && statusOf("asset", photo) != "uploaded"; i++) {
      upload("asset", photo);
      download();
    }
    // Compares the joined master with the file on the phone, which catches missing, repeated or
    // misplaced parts.
    EXPECT_EQ(filesOnService(photo)["/rels/master"], sha256(phone->disk().read(pathNow(photo))));
    // No trace of the upload may remain in the asset, or the original would count as unsent again.
    EXPECT_TRUE(AssetFields::chunkedUpload.in(document("asset", photo)).value_or(Table()).empty());
    std::string steps;
    for (const cloud::Served& served : cloud.served()) {
      const std::string& url = served.request.url;
      const std::string& method = served.request.method;
      size_t parts = url.find("/parts");
      if (url.find("/master") == url.npos) continue;
      // "/parts" has six characters, so an address that ends with it is the start. Otherwise the
      // text after the last slash is the part's number.
      steps += method == "POST"          ? "finish"
               : method != "PUT"         ? method
               : parts == url.npos       ? "whole"
               : parts + 6 == url.size() ? "start"
                                         : url.substr(url.rfind('/') + 1);
      steps += served.status < 300 ? " " : "(" + std::to_string(served.status) + ") ";
    }
    return steps;
  }
  // Each import raises this first, so repeated imports in one test use new photos.
  int photo = 10;
};

TEST_F(ZuCentralChunkedUploadTest, GoesOnWhereTheAppWasKilled) {
  std::map<std::string, size_t> parts;  // bytes by address
  world.network().fate = [&](const HttpRequest& request) {
    size_t at = request.url.find("/parts/");
    // Adds up the bytes for each address, so a part that was sent twice would show twice its size.
    if (request.method == "PUT" && at != std::string::npos)
      parts[request.url.substr(at)] += request.body.view().size();
    return sim::Network::Fate::arrives;
  };
  importLarge(20'000'000);
  // One request per call: the start and parts 1 and 2. The phone is killed before part 3.
  for (int i = 0; i < 3; i++) EXPECT_EQ(upload("asset", photo), "data, true");
  killPhone();
  startPhone();
  EXPECT_EQ(finish(), "start 1 2 3 finish HEAD ");
  std::vector<size_t> sizes;
  for (const auto& [address, size] : parts) sizes.push_back(size);
  // 20,000,000 - 2 * 5,242,880 = 9,514,240. That is less than two parts, so it goes as one.
  EXPECT_THAT(sizes, testing::ElementsAre(5'242'880, 5'242'880, 9'514'240));
}

struct SmallPartsTest : ZuCentralChunkedUploadTest {
  SmallPartsTest() {
    // Has to be set before the part size is first asked for, since the value is read once and then
    // kept.
    HxCapabilities::setCapability("ZuCentralChunkedUpload.minSizeForChunkedUpload", "1000");
  }
  void answer(const char* method, const char* path, int status) {
    cloud.faults().add(
        {.method = method, .path = path, .times = 1, .answer = HttpResponse{.status = status}});
  }
};

TEST_F(SmallPartsTest, CutsFilesIntoPartsOfOneSizeAndALargerRest) {
  // 1000 bytes aren't over the limit and go whole. 1001 bytes make a single part, 2001 split into
  // 1000 and 1001, and 3500 into 1000, 1000 and 1500.
  for (auto [size, steps] : {std::pair{1000, "whole "},
                             {1001, "start 1 finish HEAD "},
                             {2001, "start 1 2 finish HEAD "},
                             {3500, "start 1 2 3 finish HEAD "}}) {
    importLarge(static_cast<size_t>(size));
    EXPECT_EQ(finish(), steps) << size;
  }
}

TEST_F(SmallPartsTest, CopesWithWhateverTheServiceAnswers) {
  // The rows show both kinds of failure. After 500, 429 and 503 the same request is repeated; a
  // 403, 400 or 404 after the start leads to DELETE and a new beginning. Each photo is refused
  // only once, so the new start follows without a pause.
  const struct {
    const char* method;
    const char* path;
    int status;
    const char* steps;
  } cases[] = {
      {"PUT", "*/parts", 500, "start(500) start 1 2 finish HEAD "},
      {"PUT", "*/parts", 403, "start(403) start 1 2 finish HEAD "},
      {"PUT", "*/parts/*", 429, "start 1(429) 1 2 finish HEAD "},
      {"PUT", "*/parts/*", 403, "start 1(403) DELETE start 1 2 finish HEAD "},
      {"PUT", "*/parts/*", 201, "start 1 1 2 finish HEAD "},  // without an ETag
      {"POST", "*/parts/*", 400, "start 1 2 finish(400) DELETE start 1 2 finish HEAD "},
      {"HEAD", "*/master", 503, "start 1 2 finish HEAD(503) HEAD "},
      {"HEAD", "*/master", 404, "start 1 2 finish HEAD(404) DELETE "},  // though it has the master
  };
  for (const auto& [method, path, status, steps] : cases) {
    SCOPED_TRACE(std::string(method) + path + std::to_string(status));
    importLarge(2500);
    answer(method, path, status);
    EXPECT_EQ(finish(), steps);
  }
}

TEST_F(SmallPartsTest, DontBeginAnewAllDayWhatTheServiceNeverTakes) {
  for (const char* method : {"PUT", "POST"}) {
    SCOPED_TRACE(method);
    cloud.served().clear();
    const int fault = cloud.faults().add(
        {.method = method, .path = "*/parts/*", .answer = HttpResponse{.status = 413}});
    importLarge(2500);
    // 1000 rounds of 10 seconds are 10,000 seconds. With pauses of 0, 60, 120 and so on up to 3600
    // seconds, about nine refusals fit in, which the bounds below enclose loosely.
    for (int i = 0; i < 1000; i++) {
      upload("asset", photo);
      world.runFor(10);
    }
    size_t refusals = 0;
    for (const cloud::Served& served : cloud.served()) refusals += served.status == 413;
    EXPECT_GT(refusals, 5);
    EXPECT_LT(refusals, 15);
    cloud.faults().remove(fault);
    // Waits out the longest possible pause, so that finish can start the upload at once.
    world.runFor(3600);
    finish();
  }
}

TEST_F(SmallPartsTest, MayBePutTogetherAtARelativeAddress) {
  cloud.faults().add({.method = "POST", .path = "*/parts/*", .spoil = [this](HttpResponse& answer) {
                        const std::string path(
                            answer.headers["Location"].substr(cloud.url().size()));
                        // Leaves only the path of the address, which the upload must resolve
                        // against the master's address before it can poll.
                        answer.headers = {{"Location", path}};
                      }});
  importLarge(2500);
  EXPECT_EQ(finish(), "start 1 2 finish HEAD ");
}

TEST_F(SmallPartsTest, EndWhenTheLinkComesBeforeTheAnswer) {
  importLarge(2500);
  world.network().fate = [toLose = 1](const HttpRequest& request) mutable {
    // The service receives the first POST, but the phone never learns of it. The asset is
    // unchanged, so the next call finishes again.
    return request.method == "POST" && toLose-- > 0 ? sim::Network::Fate::answerLost
                                                    : sim::Network::Fate::arrives;
  };
  EXPECT_EQ(finish(), "start 1 2 finish finish HEAD ");
}

TEST_F(SmallPartsTest, MakeAnOriginalThatIsFoundAgainAlsoIfThePhotoIsEditedMeanwhile) {
  importLarge(2500);
  // Sends the start and the first part, so the edit falls in the middle of the upload.
  for (int i = 0; i < 2; i++) upload("asset", photo);
  edit("asset", photo,
       "{develop = {contrast = 1}, _localOnly = {devSettingsLastSetAtRev = \"pending\"}}");
  finish();
  const Table asset = document("asset", photo);
  const std::string address = cloud.url() + std::string(*AssetFields::masterLink.href.in(asset));
  EXPECT_THAT(outcomeOf(user->getP(address)), testing::StartsWith("data")) << address;
}

TEST_F(SmallPartsTest, BeginsAnewWhenTheFileHasChanged) {
  importLarge(2500);
  for (int i = 0; i < 2; i++) upload("asset", photo);
  // Grows the file from 2500 to 2504 bytes after the first part. The sequence must show the
  // cancellation and then all parts anew, with the new size recorded.
  phone->disk().openToAppend(pathNow(photo))->write("more");
  EXPECT_EQ(finish(), "start 1 DELETE start 1 2 finish HEAD ");
  EXPECT_EQ(document("asset", photo)["importSource"].table()["fileSize"], 2504);
}

}  // namespace
}  // namespace talvo
