/*
 * Sends requests to the service as several users and checks the statuses, the documents and the
 * list that `news()` returns. The tests cover sharing a photo through a space, commenting on it by
 * both kinds of address, and who may delete a comment. Documents are named by small numbers, which
 * `id` turns into full ids. The steps of a test build on each other, so their order matters.
 */
#include "service/ServiceFixture.h"
#include "testing/Documents.h"

namespace talvo::cloud {
namespace {

using testing::ElementsAre;
using testing::EndsWith;

struct SharingTest : ServiceFixture {
  const std::string kSpace = kCatalog + "/spaces/" + id(30);
  // Builds the body for a space with one photo. The second number is the id of the membership,
  // which the client chooses, not the service.
  std::string resources(int asset, int membership) {
    return R"({"download":true,"resources":[{"type":"asset","_id":")" + id(asset) +
           R"(","space_asset_id":")" + id(membership) + R"("}]})";
  }
};

TEST_F(SharingTest, SharesAPhotoOnce) {
  addAssets({1, 2});
  expect(201, ann, "PUT", kSpace, resources(1, 31), {{"If-None-Match", id(1)}});
  // The same request again succeeds, although its header names a photo that is shared by now: the
  // space exists, so the header isn't looked at.
  expect(201, ann, "PUT", kSpace, resources(1, 31), {{"If-None-Match", id(1)}});
  expect(412, ann, "PUT", kCatalog + "/spaces/" + id(40), resources(1, 41),
         {{"If-None-Match", id(1)}});
  EXPECT_EQ(json()["code"], Value(1028));
  // Asset 9 doesn't exist. The refusal must also undo the space 40, which is written before its
  // resources are read. Otherwise the PUT of space 40 further down would count as a repetition and
  // add no membership 41.
  expect(404, ann, "PUT", kCatalog + "/spaces/" + id(40), resources(9, 41));
  expect(204, ann, "POST", kSpace, R"({"private":true})");

  Table space = json(ann, kSpace);
  EXPECT_EQ(space["private"], Value(true));
  EXPECT_THAT(space["links"].table()["/rels/web_space"].table()["href"].toText(),
              EndsWith("/shares/" + id(30)));
  EXPECT_EQ(json(ann, kCatalog + "/spaces")["spaces"].table().length(), 1);
  // The list follows the last change. The space was written before its membership, but the POST
  // has moved it to the end.
  EXPECT_THAT(news(), ElementsAre("asset 1", "asset 2", "space_asset 31", "space 30"));
  // Deleting the space must release the photo, so that the next request can share it with the same
  // header.
  expect(204, ann, "DELETE", kSpace);
  expect(201, ann, "PUT", kCatalog + "/spaces/" + id(40), resources(1, 41),
         {{"If-None-Match", id(1)}});
  EXPECT_THAT(news(),
              ElementsAre("asset 1", "asset 2", "space deleted 30", "space 40", "space_asset 41"));
}

TEST_F(SharingTest, KeepsCommentsInACatalogAndInASpace) {
  addAssets({1});
  expect(201, ann, "PUT", kSpace, resources(1, 31));
  const std::string plain = kCatalog + "/assets/" + id(1) + "/comments/" + id(51);
  const std::string spaced = "/v1.0/spaces/" + id(30) + "/assets/" + id(1) + "/comments/" + id(52);
  // The plain address comes twice, to show that a comment can be sent again.
  for (const std::string& address : {plain, spaced, plain})
    expect(201, ann, "PUT", address, R"({"body":"Lovely"})");
  expect(404, ann, "PUT", kCatalog + "/assets/" + id(9) + "/comments/" + id(53),
         R"({"body":"Where?"})");
  EXPECT_EQ(json()["code"], Value(1000));

  Table comment = json(ann, plain);
  EXPECT_EQ(comment["space"].table()["_id"], Value(0));
  EXPECT_EQ(comment["author"].table()["full_name"], Value("Ann Example"));
  comment = json(ann, spaced);
  EXPECT_EQ(comment["space"].table()["_id"], Value(id(30)));
  // The link in the comment must work as an address for its deletion. The next line finds that the
  // comment is gone.
  expect(204, ann, "DELETE", comment["links"].table()["self"].table()["href"].toText());
  expect(404, ann, "DELETE", spaced);

  // Somebody else's space with the same id isn't mistaken for this one.
  User eve = service->signUp("eve@example.com");
  expect(404, eve, "GET", spaced);
  const std::string other = "/v1.0/catalogs/" + id(1);
  expect(201, eve, "PUT", other, R"({"name":"Trap"})");
  expect(201, eve, "PUT", other + "/spaces/" + id(30), "{}");
  // Ann's request must still reach her own space 30, now that Eve has a space with that id too.
  expect(201, ann, "PUT", "/v1.0/spaces/" + id(30) + "/assets/" + id(1) + "/comments/" + id(54),
         R"({"body":"Here"})");

  // The comments 51 and 54 are deleted along with their photo, before it. 52 is listed earlier
  // because it was deleted on its own.
  expect(204, ann, "DELETE", kCatalog + "/assets/" + id(1));
  EXPECT_THAT(news(), ElementsAre("space 30", "comment deleted 52", "comment deleted 51",
                                  "comment deleted 54", "asset deleted 1"));
}

TEST_F(SharingTest, LetsOnlyItsAuthorAndTheOwnerDeleteAComment) {
  addAssets({1});
  const User dan = service->signUp("dan@example.com"), eve = service->signUp("eve@example.com");
  expect(204, ann, "POST", kCatalog,
         R"({"users":["+mailto:dan@example.com","+mailto:eve@example.com"]})");
  for (const User& user : {dan, eve})
    expect(204, user, "POST", kCatalog, R"({"sharing":{"state":"accepted"}})");
  const std::string comments = kCatalog + "/assets/" + id(1) + "/comments/";
  for (int n : {51, 52}) expect(201, dan, "PUT", comments + id(n), R"({"body":"Lovely"})");
  // Eve is a member, but neither the author nor the owner. Dan may delete 51 as its author, and
  // Ann 52 as the owner.
  expect(403, eve, "DELETE", comments + id(51));
  expect(204, dan, "DELETE", comments + id(51));
  expect(204, ann, "DELETE", comments + id(52));
}

}  // namespace
}  // namespace talvo::cloud
