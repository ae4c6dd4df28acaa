#include "service/ServiceFixture.h"
#include "testing/Documents.h"
#include "util/LkData.h"

namespace talvo::cloud {
namespace {

using testing::ElementsAre;
using testing::StartsWith;

struct BinariesTest : ServiceFixture {
  // Both texts contain zero bytes, so their lengths are given. Without the 4, the first would lose
  // its zero byte and the second would begin with "ftypmp42".
  const std::string kDng = std::string("II*\0", 4) + "a proxy";
  const std::string kFilm = std::string("\0\0\0\x18", 4) + "ftypmp42 a film";
  void SetUp() override {
    ServiceFixture::SetUp();
    expect(201, ann, "PUT", kRevision, R"({"subtype":"video","payload":{}})");
  }
  std::string href(const std::string& relation) {
    Value link = json(ann, kAsset)["links"].table()[relation];
    return link.isTable() ? link.table()["href"].toText() : "none";
  }
  /// The SHA-256 of a file that the asset has a link to.
  Value file(const std::string& relation) {
    return service->contentsOf(id(1000))[id(100)].table()["files"].table()[relation];
  }
};

TEST_F(BinariesTest, TakeOnlyWhatIsWhatItSays) {
  struct Case {
    int status;
    std::string place;
    std::string type;
    std::string bytes;
  };
  // The rows run in this order on one revision, so later masters replace earlier ones. A parameter
  // after the type, as in "image/jpeg; charset=binary", does no harm, but a line break in the
  // header is refused. "image/x-raw" passes with bytes that are no picture.
  const Case cases[] = {
      {201, "/renditions/" + id(2), "image/jpeg", kJpeg},
      {415, "/renditions/" + id(2), "image/jpeg", "a text"},
      {415, "/renditions/" + id(2), "image/jpeg", ""},
      {201, "/proxies/" + id(3), "image/dng", kDng},
      {415, "/proxies/" + id(3), "image/dng", kJpeg},
      {201, "/master", "image/jpeg; charset=binary", kJpeg},
      {415, "/master", "image/png", kJpeg},
      {201, "/master", "video/mp4", kFilm},
      {201, "/master", "image/x-raw", "anything"},
      {415, "/master", "text/plain", "a text"},
      {415, "/master", "image/jpeg\r\nSet-Cookie: a", kJpeg},
      {404, "/../" + id(9) + "/master", "image/jpeg", kJpeg},
      {400, "/renditions/..%2f" + id(2), "image/jpeg", kJpeg},
  };
  for (const Case& each : cases)
    expect(each.status, ann, "PUT", kRevision + each.place, each.bytes,
           {{"Content-Type", each.type}, {"X-Rendition-Type", "144h"}, {"X-Proxy-Type", "2048"}});
  expect(404, ann, "PUT", kAsset + "/revisions/" + id(9) + "/master", kJpeg,
         {{"Content-Type", "image/jpeg"}});
}

TEST_F(BinariesTest, KeepTheFirstMasterBesideTheLatest) {
  auto put = [&](const std::string& revision, const std::string& bytes) {
    expect(201, ann, "PUT", kAsset + "/revisions/" + revision + "/master", bytes,
           {{"Content-Type", "image/jpeg"}});
  };
  put(id(1), kJpeg);
  std::string updated = json(ann, kAsset)["updated"].toText();
  // The same bytes at the same address get 201 again, but the asset isn't written, so its time
  // stays and clients don't see it as changed.
  put(id(1), kJpeg);
  EXPECT_EQ(json(ann, kAsset)["updated"], Value(updated)) << "nothing is new";
  EXPECT_EQ(href("/rels/first_master"), "none");
  // The number at the end gives each revision a file of its own. The link to the first master
  // appears once there is a second one, and stays at revision 1 while "/rels/master" moves on to
  // 3.
  for (int n : {2, 3}) {
    expect(201, ann, "PUT", kAsset + "/revisions/" + id(n), "{}");
    put(id(n), kJpeg + std::to_string(n));
  }
  EXPECT_EQ(href("/rels/first_master"), kRevision + "/master");
  EXPECT_EQ(href("/rels/master"), kAsset + "/revisions/" + id(3) + "/master");
  EXPECT_EQ(file("/rels/first_master"), Value(LkData::digest(kJpeg, "SHA256")));
  // Neither of the two links leads to revision 2 now, yet its file can still be read.
  expect(200, ann, "GET", kAsset + "/revisions/" + id(2) + "/master");
}

TEST_F(BinariesTest, GiveTheBytesOfARange) {
  expect(201, ann, "PUT", kRevision + "/master", "0123456789", {{"Content-Type", "image/x-raw"}});
  struct Case {
    const char* range;
    int status;
    const char* bytes;
  };
  // The file has ten bytes, at 0 to 9. An end beyond 9 is cut, so "8-99" gives "89". A start at 10
  // or a suffix of 0 bytes leaves nothing to send and gets 416. A reversed range, several ranges
  // or another unit count as no range, so the whole file comes.
  const Case cases[] = {{"bytes=0-3", 206, "0123"},       {"bytes=7-", 206, "789"},
                        {"bytes=-2", 206, "89"},          {"bytes=8-99", 206, "89"},
                        {"bytes=10-", 416, ""},           {"bytes=-0", 416, ""},
                        {"bytes=5-3", 200, "0123456789"}, {"bytes=0-1,3-4", 200, "0123456789"},
                        {"lines=1-2", 200, "0123456789"}};
  for (const Case& each : cases) {
    expect(each.status, ann, "GET", kRevision + "/master", "", {{"Range", each.range}});
    EXPECT_EQ(response.body.view(), each.bytes) << each.range;
  }
}

TEST_F(BinariesTest, StandInForWhatTheServiceShouldMake) {
  const std::string made = kRevision + "/proxies/" + id(4);
  expect(404, ann, "POST", made, "", {{"X-Proxy-Type", "2048"}});
  expect(404, ann, "POST", kRevision + "/renditions", "", {{"X-Generate-Renditions", "mpeg4"}});
  EXPECT_EQ(onOneLine(json()), R"({errors = {master = {"does not exist",},},})");
  // Asked for both kinds, the service links the film as "720p" but adds no link for "hls", as the
  // checks below show.
  expect(201, ann, "PUT", kRevision + "/master", kFilm,
         {{"Content-Type", "video/mp4"}, {"X-Generate-Renditions", "mpeg4,hls"}});
  expect(201, ann, "POST", made, "", {{"X-Proxy-Type", "2048"}});
  expect(200, ann, "GET", made);
  EXPECT_EQ(response.body.view(), kFilm);

  // A video player needs no token. It gets an address that is valid for this film alone, and for a
  // while.
  EXPECT_EQ(href("/rels/rendition_type/hls"), "none");
  const std::string film = href("/rels/rendition_type/720p");
  expect(302, ann, "GET", film, "",
         {{"X-Authentication-Method", "presigned"}, {"Range", "bytes=0-1024"}});
  std::string address(response.headers["Location"]);
  EXPECT_THAT(address, StartsWith("https://api.localhost" + film));
  auto statusOf = [&](const std::string& url) {
    // Whoever asks this way again mustn't get another address, which would be valid for longer.
    const HttpHeaders headers{{"X-Authentication-Method", "presigned"}};
    return service->answer({.method = "GET", .url = url, .headers = headers, .body = {}}).status;
  };
  EXPECT_EQ(statusOf(address), 200);
  // The query, with its question mark, moves to the master's address. There it is refused, though
  // the same query has just opened the film's own address.
  std::string ticket = address.substr(address.find('?'));
  EXPECT_EQ(statusOf(kRevision + "/master" + ticket), 401);
  world.runFor(601);
  EXPECT_EQ(statusOf(address), 401);
}

TEST_F(BinariesTest, ComeAlongWithACopy) {
  expect(201, ann, "PUT", kRevision + "/master", kJpeg, {{"Content-Type", "image/jpeg"}});
  expect(201, ann, "PUT", kRevision + "/renditions/" + id(2), kJpeg + "small",
         {{"X-Rendition-Type", "144h"}});
  const std::string other = "/v1.0/catalogs/" + id(2000);
  const std::string copy = other + "/assets/" + id(7);
  expect(201, ann, "PUT", other, R"({"name":"Best of"})");
  const std::string body = R"({"asset_href":"https://api.localhost)" + kAsset + R"("})";
  expect(201, ann, "PUT", copy + "/revisions/" + id(8), body);
  EXPECT_EQ(json(ann, copy)["payload"].table()["copied_from_href"], Value(kRevision));

  const std::string master = copy + "/revisions/" + id(8) + "/master";
  auto copyOf = [](const std::string& file) { return R"({"file_href":")" + file + R"("})"; };
  expect(201, ann, "PUT", master, copyOf(kRevision + "/renditions/" + id(2)));
  expect(404, ann, "PUT", master, copyOf(kRevision + "/renditions/" + id(3)));

  // The copy stays when the original is deleted.
  expect(204, ann, "DELETE", kAsset);
  expect(404, ann, "GET", kRevision + "/master");
  expect(200, ann, "GET", copy + "/revisions/" + id(8) + "/renditions/" + id(2));
  EXPECT_EQ(response.body.view(), kJpeg + "small");

  User eve = service->signUp("eve@example.com");
  // Eve needs a catalog of her own, so that the 403 can only come from the source, which she can't
  // read.
  expect(201, eve, "PUT", "/v1.0/catalogs/" + id(3000), R"({"name":"Loot"})");
  expect(403, eve, "PUT", "/v1.0/catalogs/" + id(3000) + "/assets/" + id(1) + "/revisions/" + id(1),
         R"({"asset_href":")" + copy + R"("})");
}

TEST_F(BinariesTest, ArriveInParts) {
  const std::string parts = kRevision + "/master/parts";
  expect(201, ann, "PUT", parts, "", {{"Content-Type", "video/mp4"}});
  Table started = json();
  std::string address = started["links"].table()["self"].table()["href"].toText();
  std::string part =
      started["link_templates"].table()["/rels/create_part"].table()["href"].toText();
  part.resize(part.find('{'));
  expect(400, ann, "PUT", part + "0", kFilm);
  std::string tags[3];
  // Part 2 is sent twice, as after a lost answer. The digest below shows that it counts once.
  for (int n : {1, 2, 2}) {
    expect(201, ann, "PUT", part + std::to_string(n), kFilm + std::to_string(n));
    tags[n] = response.headers["ETag"];
    ASSERT_THAT(tags[n], StartsWith("\""));
    // The header has the tag in quotes, and list() adds its own, so they are cut off here.
    tags[n] = tags[n].substr(1, tags[n].size() - 2);
  }
  auto list = [&](const std::string& first, const std::string& second) {
    return R"({"parts":[{"part_number":1,"etag":")" + first + R"("},{"part_number":2,"etag":")" +
           second + R"("}]})";
  };
  // Tags that don't match their parts are refused, and no master comes into being.
  expect(400, ann, "POST", address, list(tags[2], tags[1]));
  expect(404, ann, "HEAD", kRevision + "/master");
  for (int times = 0; times < 2; times++) {
    expect(202, ann, "POST", address, list(tags[1], tags[2]), {{"X-Generate-Renditions", "mpeg4"}});
    EXPECT_EQ(response.headers["Location"], "https://api.localhost" + kRevision + "/master");
  }
  expect(200, ann, "HEAD", kRevision + "/master");
  EXPECT_EQ(file("/rels/master"), Value(LkData::digest(kFilm + "1" + kFilm + "2", "SHA256")));
  EXPECT_EQ(file("/rels/rendition_type/720p"), file("/rels/master"));

  // Once the upload's address is deleted, it takes no more parts, but the master made from it
  // stays.
  expect(204, ann, "DELETE", address);
  expect(404, ann, "DELETE", address);
  expect(404, ann, "PUT", part + "3", kFilm);
  expect(200, ann, "GET", kRevision + "/master");
}

}  // namespace
}  // namespace talvo::cloud
