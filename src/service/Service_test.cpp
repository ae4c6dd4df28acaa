/*
 * Tests the service through `answer`, in the test's own thread and on a simulated device whose
 * disk can fail, fill up or lose power. The first tests cover photos, the feed and access; the
 * next send malformed, deeply nested and large input. The last ones interrupt the service at many
 * points. They follow one pattern: `PhotoSender` sends photos and remembers those that were
 * confirmed, the fault is lifted, and `check` compares what the service still has, mostly after
 * `start` has opened the same folder again.
 */
#include "service/Service.h"

#include <set>

#include "service/PhotoSenderFixture.h"
#include "service/ServiceFixture.h"
#include "testing/Documents.h"
#include "testing/KilledProcess.h"

namespace talvo::cloud {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

struct ServiceTest : ServiceFixture {
  // Reads `service` at each call, so it goes on working after `start` has replaced the service.
  PhotoSender::Ask ask = [this](const HttpRequest& request) { return service->answer(request); };
};

TEST_F(ServiceTest, KeepsAPhotoAndTellsOfItsChanges) {
  expect(201, ann, "PUT", kRevision,
         R"({"subtype":"jpeg","payload":{"title":"Fjord","size":{"width":4,"height":3}}})");
  // Taken after the first revision, so the feed from here on holds the three changes below. They
  // concern one asset and must come as a single entry.
  std::string since = json(ann, kCatalog + "/updates")["last_updated"].toText();
  // The payload is merged into the earlier one: null removes the title, the width becomes 5, the
  // height of 3 stays, and `_note` is added.
  expect(201, ann, "PUT", kRevision + "/children/" + id(2),
         R"({"payload":{"title":null,"size":{"width":5},"_note":[1,2]}})");
  expect(201, ann, "PUT", kRevision + "/renditions/" + id(3), kJpeg,
         {{"X-Rendition-Type", "144h"}});
  // The "!" makes the master differ from the rendition, so the GET below shows that the link leads
  // to the right file.
  expect(201, ann, "PUT", kRevision + "/master", kJpeg + "!", {{"Content-Type", "image/jpeg"}});

  Table page = json(ann, kCatalog + "/updates?updated_since=" + since);
  ASSERT_EQ(page["updates"].table().length(), 1);
  Table asset = page["updates"].table()[1].table();
  EXPECT_EQ(onOneLine(asset["payload"]), R"({_note = {1,2,},size = {height = 3,width = 5,},})");
  EXPECT_EQ(page["last_updated"], asset["updated"]);
  EXPECT_GT(asset["updated"].text(), asset["created"].text());
  Table links = asset["links"].table();
  auto hrefOf = [&](const char* relation) { return links[relation].table()["href"].toText(); };
  EXPECT_EQ(hrefOf("self"), kAsset);
  EXPECT_EQ(hrefOf("/rels/first_revision"), kRevision);
  EXPECT_EQ(hrefOf("/rels/latest_revision"), kAsset + "/revisions/" + id(2));
  EXPECT_EQ(hrefOf("/rels/rendition_type/144h"), kRevision + "/renditions/" + id(3));
  expect(200, ann, "GET", hrefOf("/rels/master"));
  EXPECT_EQ(response.body.view(), kJpeg + "!");
  EXPECT_EQ(response.headers["Content-Type"], "image/jpeg");

  // At the end, the link to the next page leads to the same page again.
  std::string next = page["links"].table()["next"].table()["href"].toText();
  page = json(ann, next);
  EXPECT_TRUE(page["updates"].table().empty());
  EXPECT_EQ(page["links"].table()["next"].table()["href"], Value(next));
}

TEST_F(ServiceTest, LetsOnlyThoseInWhoMay) {
  expect(201, ann, "PUT", kRevision, R"({"subtype":"jpeg","payload":{}})");
  User ben = service->signUp("ben@example.com");
  User eve = service->signUp("eve@example.com");
  User dan = service->signUp("dan@example.com");
  // Uses a genuine refresh token as the access token, which must be turned away like no token at
  // all.
  User nobody{.id = id(7), .accessToken = ann.refreshToken, .refreshToken = {}};
  // Ben's address has spaces and capitals, and must still lead to his account. Only dan accepts,
  // so ben stays invited.
  expect(204, ann, "POST", kCatalog,
         R"({"users":["+mailto: Ben@Example.com ","+mailto:dan@example.com"]})");
  expect(204, dan, "POST", kCatalog, R"({"sharing":{"state":"accepted"}})");

  struct Case {
    const char* method;
    std::string place;
    const char* body;
    // for somebody without a token, a stranger, who is invited, who is a member, the owner
    std::array<int, 5> statuses;
  };
  const Case cases[] = {
      {"GET", "", "", {401, 403, 403, 200, 200}},
      {"GET", "/users", "", {401, 403, 200, 200, 200}},
      {"GET", "/updates", "", {401, 403, 403, 200, 200}},
      {"POST", "", R"({"name":"Fjords"})", {401, 403, 403, 403, 204}},
      {"POST", "", R"({"users":["+mailto:f@example.com"]})", {401, 403, 403, 403, 204}},
      {"POST", "", R"({"users":["-mailto:f@example.com"]})", {401, 403, 403, 403, 204}},
      {"PUT", "", R"({"name":"Mine"})", {401, 403, 403, 403, 201}},
      {"PUT", "/assets/" + id(100) + "/revisions/" + id(2), "{}", {401, 403, 403, 201, 201}},
      {"DELETE", "/assets/" + id(200), "", {401, 403, 403, 404, 404}},
      {"DELETE", "", "", {401, 403, 403, 403, 403}},  // it is her only one
  };
  for (const Case& each : cases) {
    const User* users[] = {&nobody, &eve, &ben, &dan, &ann};
    for (size_t i = 0; i < each.statuses.size(); i++)
      expect(each.statuses[i], *users[i], each.method, kCatalog + each.place, each.body);
  }

  Table list = json(ben, "/v1.0/catalogs?role=user")["catalogs"].table();
  EXPECT_EQ(onOneLine(list[1].table()["sharing"]), R"({state = "invited",})");
  // Somebody who is only invited may still remove himself, although the table above refuses him
  // any change to others. Ann and dan remain.
  expect(204, ben, "POST", kCatalog, R"({"users":["-mailto:ben@example.com"]})");
  EXPECT_TRUE(json(ben, "/v1.0/catalogs?role=user")["catalogs"].table().empty());
  EXPECT_EQ(json(ann, kCatalog + "/users").length(), 2);
}

TEST_F(ServiceTest, StandsWhateverItIsSent) {
  User eve = service->signUp("eve@example.com");
  // Eve owns this catalog and is a stranger to ann's. Requests to hers get past the check of
  // access and into the handlers, while those to ann's must change nothing.
  expect(201, eve, "PUT", "/v1.0/catalogs/" + id(3000), R"({"name":"Den"})");
  addAssets({1, 2});
  expect(201, ann, "PUT", kCatalog + "/albums/" + id(10), R"({"name":"Norway"})");
  std::string before = onOneLine(service->contentsOf(id(1000)));

  struct Sample {
    const char* method;
    std::string place;
    std::string body;
  };
  const std::string asset = "/assets/" + id(1);
  const std::string revision = asset + "/revisions/" + id(1);
  const Sample samples[] = {
      {"PUT", revision, R"({"subtype":"jpeg","payload":{"a":[1,{"b":null}]}})"},
      {"PUT", "/assets/" + id(7) + "/revisions/" + id(7),
       R"({"asset_href":"/v1.0/catalogs/)" + id(1000) + asset + R"("})"},
      {"PUT", revision + "/master", R"({"file_href":"/v1.0/catalogs/../../etc/passwd"})"},
      {"PUT", revision + "/renditions/" + id(5), kJpeg},
      {"PUT", revision + "/master/parts/" + id(1) + "/1", "x"},
      {"POST", revision + "/master/parts/" + id(1), R"({"parts":[{"part_number":1,"etag":"x"}]})"},
      {"GET", revision + "/master?ticket=x", ""},
      {"GET", "/updates?updated_since=2026-12-31T17:20:30.123456Z", ""},
      {"DELETE", "/assets?asset_ids=" + id(1) + "%3B" + id(2), ""},
      {"PUT", "/albums/" + id(10) + "/assets",
       R"({"assets":[{"_id":")" + id(1) + R"(","album_asset_id":")" + id(11) + R"("}]})"},
      {"PUT", "/spaces/" + id(20), R"({"resources":[{"type":"album","_id":"x"}]})"},
      {"PUT", asset + "/comments/" + id(30), R"({"body":"hello"})"},
      {"POST", "", R"({"users":["+mailto:a@b.example"]})"},
  };
  const char* pieces[] = {"'; DROP TABLE documents; --",
                          "%00",
                          "%",
                          "/",
                          "..",
                          "\xff\xfe",
                          "{",
                          "[",
                          "\"",
                          "null",
                          "-1",
                          "1e999",
                          "\r\nX: y",
                          "",
                          "*",
                          "?",
                          "&",
                          "#"};
  // The seed is fixed, so that a failure can be repeated.
  std::mt19937 random(7);
  auto pick = [&](size_t count) { return random() % count; };
  // Replaces up to two stretches of the text with pieces, so about a third of the texts stay
  // whole. A stretch has pick(3) * pick(20), at most 38, characters, and `replace` stops at the
  // end of the text. `start` may be the end itself, where the piece is appended; beyond it
  // `replace` would throw.
  auto spoil = [&](std::string text) {
    for (size_t times = pick(3); times > 0; times--) {
      size_t start = pick(text.size() + 1);
      text.replace(start, pick(3) * pick(20), pieces[pick(std::size(pieces))]);
    }
    return text;
  };
  for (int times = 0; times < 5000; times++) {
    const Sample& sample = samples[pick(std::size(samples))];
    std::string catalog = "/v1.0/catalogs/" + id(pick(2) == 0 ? 1000 : 3000);
    HttpRequest request = eve.request(
        pick(9) == 0 ? "POST" : sample.method, spoil(catalog + sample.place), spoil(sample.body),
        {{"Content-Type", pick(2) == 0 ? "application/json" : spoil("image/jpeg")},
         {"X-Rendition-Type", spoil("144h")},
         {"If-None-Match", spoil(id(1))},
         {"Range", spoil("bytes=0-3")}});
    int status = service->answer(request).status;
    // Success and refusal are both fine here. `answer` gives 503 for an exception that isn't a
    // Refusal, so a status from 500 on means that the input broke something.
    EXPECT_LT(status, 500) << request.method << " " << request.url << "\n" << request.body.view();
  }
  EXPECT_EQ(onOneLine(service->contentsOf(id(1000))), before);
  // Her own catalog may have changed. Whatever it has taken in, its feed must still be JSON that
  // can be decoded, which the last line tries.
  expect(200, eve, "GET", "/v1.0/catalogs/" + id(3000) + "/updates");
  json();
}

TEST_F(ServiceTest, LetsNobodySpoilTheFeed) {
  // A client reads JSON of 32 MB and 100 levels at most.
  std::string deep = "1";
  // Wraps the 1 in 60 objects. That is refused although it is below the 100 levels, and the feed
  // puts the payload inside further levels.
  for (int i = 0; i < 60; i++) deep = "{\"a\":" + deep + "}";
  expect(400, ann, "PUT", kRevision, R"({"subtype":"jpeg","payload":)" + deep + "}");
  expect(201, ann, "PUT", kRevision, R"({"subtype":"jpeg","payload":{}})");
  // Each number gives a field of its own, f1 or f2. The two bodies are equally long, so the
  // refusal of the second shows that the size of the whole asset counts, not that of one request.
  auto grow = [&](int field) {
    return R"({"payload":{"f)" + std::to_string(field) + R"(":")" + std::string(600'000, 'x') +
           R"("}})";
  };
  expect(201, ann, "PUT", kAsset + "/revisions/" + id(2), grow(1));
  expect(400, ann, "PUT", kAsset + "/revisions/" + id(3), grow(2));
}

TEST_F(ServiceTest, KeepsWhatItConfirmedWhicheverStepFails) {
  PhotoSender sender{.user = ann, .catalog = kCatalog};
  int photo = 0;
  // The disk either stays broken once it fails, or fails for a single step and then works again.
  for (auto end : {sim::Disk::kEndless, uint64_t{1}}) {
    bool isThrough = false;
    // Each round lets one more step succeed before the fault, until a photo gets through. So the
    // fault moves through the steps of sending one by one.
    for (uint64_t steps = 0; !isThrough; steps++) {
      device.disk().faults = {.worksFor = steps, .failsFor = end};
      isThrough = sender.send(ask, ++photo);
      // The service is closed before the fault is lifted, so that with a lasting fault it can't
      // catch up on what it failed to write.
      service->close();
      device.disk().faults = {};
      // Even photos lose power as well, which tests what has really reached the disk.
      if (photo % 2 == 0) device.disk().losePower();
      start();
      ASSERT_NO_FATAL_FAILURE(sender.check(ask)) << steps << " steps";
    }
    // If the first photo had got through at once, the loop would have tested hardly any fault.
    EXPECT_GT(photo, 10);
  }
}

TEST_F(ServiceTest, DeletesOnlyWhatWasGivenUp) {
  Files& files = device.disk();
  const std::string folder = device.disk().root() + "/service";
  auto count = [&] { return files.list(folder + "/files").size(); };
  PhotoSender sender{.user = ann, .catalog = kCatalog};
  for (int photo : {1, 2, 3}) EXPECT_TRUE(sender.send(ask, photo));
  expect(204, ann, "DELETE", kCatalog + "/assets/" + id(1));
  EXPECT_EQ(count(), 2U);

  // The service is killed after the change, but before the file is deleted.
  for (uint64_t steps = 0; count() == 2; steps++) {
    device.disk().faults = {.worksFor = steps};
    response = service->answer(ann.request("DELETE", kCatalog + "/assets/" + id(2)));
    service->close();
    device.disk().faults = {};
    start();
  }
  expect(404, ann, "GET", kCatalog + "/assets/" + id(2));
  EXPECT_EQ(count(), 1U);

  // The disk fails once, and works again.
  for (int photo = 4; photo < 44; photo++) {
    EXPECT_TRUE(sender.send(ask, photo));
    // The failing step moves from the first, for photo 4, to the 40th, for photo 43. The request
    // is sent twice because the first may have met the failure. The one file left each time is
    // that of photo 3.
    device.disk().faults = {.worksFor = static_cast<uint64_t>(photo) - 4, .failsFor = 1};
    for (int times = 0; times < 2; times++)
      service->answer(ann.request("DELETE", kCatalog + "/assets/" + id(photo)));
    device.disk().faults = {};
    ASSERT_EQ(count(), 1U) << photo;
  }

  // Without its database the service knows nothing of the photo, but its file may be the only copy.
  service->close();
  files.remove(folder + "/service.db");
  start();
  EXPECT_EQ(count(), 1U);
}

TEST_F(ServiceTest, KeepsWhatItConfirmedOnAFullDisk) {
  PhotoSender sender{.user = ann, .catalog = kCatalog};
  bool isThrough = false;
  for (int photo = 1; !isThrough; photo++) {
    // The room grows by 3000 with each round until a photo fits, so the disk fills up at a
    // different point each time.
    device.disk().faults = {.room = static_cast<uint64_t>(photo) * 3000};
    isThrough = sender.send(ask, photo);
    // The service still answers requests, and takes new photos once there is room.
    ASSERT_NO_FATAL_FAILURE(sender.check(ask)) << photo;
    device.disk().faults = {};
    // Adding 1000 keeps this photo apart from the one that may have failed, and from those of the
    // next rounds.
    EXPECT_TRUE(sender.send(ask, 1000 + photo));
  }
  // Opens the folder anew, so that this check sees what is on the disk and not what the old
  // service had in memory.
  start();
  sender.check(ask);
}

TEST_F(ServiceTest, KeepsWhatItConfirmedWhenItIsKilled) {
  PhotoSender sender{.user = ann, .catalog = kCatalog};
  // The function below starts its own service on the folder, so this one must let go of it first.
  service->close();
  int photo = 0;
  for (size_t round = 0; round < 25; round++) {
    // The first argument runs from 1 to 7 and then begins again, so that the rounds don't all end
    // at the same point. A number is sent only after its photo was confirmed.
    for (int64_t n : receiveUntilKilled(1 + round % 7, [&](const auto& send) {
           start();
           while (sender.send(ask, ++photo)) send(photo);
         }))
      sender.confirmed.insert(static_cast<int>(n));
    // Goes on from the highest confirmed number and skips one: after 5, `photo` is 6 and the next
    // round begins with 7.
    photo = *sender.confirmed.rbegin() + 1;  // its next one may be there in part
    start();
    ASSERT_NO_FATAL_FAILURE(sender.check(ask)) << "round " << round;
    service->close();
  }
}

}  // namespace
}  // namespace talvo::cloud
