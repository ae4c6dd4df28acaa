#include "service/ServiceFixture.h"
#include "testing/Documents.h"

namespace talvo::cloud {
namespace {

using testing::ElementsAre;

struct AlbumsTest : ServiceFixture {
  const std::string kAlbum = kCatalog + "/albums/" + id(10);
  /// An entry of a request that adds photos.
  static std::string entry(int asset, int membership) {
    return R"({"_id":")" + id(asset) + R"(","album_asset_id":")" + id(membership) + R"("})";
  }
};

TEST_F(AlbumsTest, AreMadeChangedAndDeleted) {
  expect(404, ann, "POST", kAlbum, R"({"name":"Norway"})");
  expect(201, ann, "PUT", kAlbum,
         R"({"name":"Norway","cover":{"id":"x"},"_previous":{},"id":"mine"})");
  std::string made = json(ann, kAlbum)["updated"].toText();
  // The response to the first request was lost, so the client sends it again, and then with another
  // name.
  expect(201, ann, "PUT", kAlbum, R"({"name":"Norway"})");
  EXPECT_EQ(json(ann, kAlbum)["updated"], Value(made));
  expect(201, ann, "PUT", kAlbum, R"({"name":"Fjords"})");
  expect(204, ann, "POST", kAlbum, R"({"cover":null})");

  Table album = json(ann, kAlbum);
  EXPECT_EQ(album["id"], Value("urn:spindara:album:" + id(10)));
  EXPECT_EQ(
      onOneLine(service->contentsOf(id(1000))[id(10)]),
      R"({created_by = "urn:spindara:account:)" + ann.id + R"(",name = "Fjords",type = "album",})");

  expect(204, ann, "DELETE", kAlbum);
  expect(404, ann, "DELETE", kAlbum);
  expect(404, ann, "GET", kAlbum);
  expect(404, ann, "PUT", kAlbum, R"({"name":"Norway"})");
  EXPECT_THAT(news(), ElementsAre("album deleted 10"));
}

TEST_F(AlbumsTest, AreListedPageByPage) {
  for (int n = 10; n < 15; n++)
    expect(201, ann, "PUT", kCatalog + "/albums/" + id(n), R"({"name":"Norway"})");
  expect(204, ann, "DELETE", kAlbum);
  std::vector<size_t> lengths;
  for (std::string next = kCatalog + "/albums"; !next.empty();) {
    const Table page = json(ann, next);
    lengths.push_back(page["albums"].table().length());
    next = page["links"].isTable() ? page["links"].table()["next"].table()["href"].toText() : "";
  }
  EXPECT_THAT(lengths, ElementsAre(3, 1));
}

TEST_F(AlbumsTest, SayWhatBecameOfEachPhoto) {
  addAssets({1, 2, 3});
  expect(201, ann, "PUT", kAlbum, R"({"name":"Norway"})");
  expect(201, ann, "PUT", kAlbum + "/assets", R"({"assets":[)" + entry(1, 21) + "]}");
  EXPECT_EQ(onOneLine(json()["assets"]), R"({{_id = ")" + id(1) + R"(",},})");

  // The photos are: one that is in the album already, a deleted one, one whose membership has a
  // taken id, and one that is fine.
  expect(201, ann, "PUT", kAlbum + "/assets",
         R"({"assets":[)" + entry(1, 22) + "," + entry(9, 23) + "," + entry(2, 21) + "," +
             entry(3, 24) + "]}");
  Table errors = json()["errors"].table();
  std::vector<double> codes;
  for (const Value& error : errors.items()) codes.push_back(error.table()["code"].number());
  EXPECT_THAT(codes, ElementsAre(1002, 1000, 1029));
  EXPECT_EQ(errors[1].table()["album_asset"].table()["_id"], Value(id(21)));
  EXPECT_EQ(json()["assets"].table()[1].table()["_id"], Value(id(3)));

  // The feed reports a membership that was deleted by itself, but not one that was deleted with its
  // album.
  expect(204, ann, "DELETE", kAlbum + "/assets?asset_ids=" + id(1) + "%3B" + id(2));
  expect(404, ann, "DELETE", kAlbum + "/assets?asset_ids=" + id(1));
  EXPECT_THAT(news(), ElementsAre("asset 1", "asset 2", "asset 3", "album 10", "album_asset 24",
                                  "album_asset deleted 21"));
  expect(204, ann, "DELETE", kAlbum);
  EXPECT_THAT(news(), ElementsAre("asset 1", "asset 2", "asset 3", "album_asset deleted 21",
                                  "album deleted 10"));
  expect(404, ann, "PUT", kAlbum + "/assets", R"({"assets":[)" + entry(1, 25) + "]}");
  EXPECT_EQ(onOneLine(json()), R"({errors = {album = {"does not exist",},},})");
}

}  // namespace
}  // namespace talvo::cloud
