/*
 * Uploads a photo's master in parts through requests to the service, and compares what the service
 * returns with the bytes that were sent. A test calls `begin` first, which takes the upload's
 * address from the answer, then `put` and `finish`, which use that address. `put` records each
 * confirmed part in `tags`, and `finish` lists exactly those, so `tags` decides what the master
 * consists of. In between, the tests let the disk fail, restart the service or cut the power.
 */
#include "service/ServiceFixture.h"
#include "util/LkStringUtils.h"

namespace talvo::cloud {
namespace {

struct UploadsTest : ServiceFixture {
  /// Begins to upload another photo.
  void begin() {
    tags.clear();
    photo++;
    revision = kCatalog + "/assets/" + id(photo) + "/revisions/" + id(photo);
    expect(201, ann, "PUT", revision, R"({"subtype":"jpeg","payload":{}})");
    expect(201, ann, "PUT", revision + "/master/parts", "", {{"Content-Type", "image/jpeg"}});
    address = json()["links"].table()["self"].table()["href"].toText();
  }
  /// Sends a part. Returns whether the service confirms it.
  bool put(int number, const std::string& bytes) {
    response = service->answer(ann.request("PUT", address + "/" + std::to_string(number), bytes));
    if (response.status != 201) return false;
    const std::string tag(response.headers["ETag"]);
    // Drops the quotes around the header's ETag, since `finish` writes the bare value into JSON. A
    // part that is sent again replaces its earlier tag.
    tags[number] = tag.substr(1, tag.size() - 2);
    return true;
  }
  bool finish() {
    // The map is sorted by number, so the list is in order even if part 2 was sent before part 1.
    std::string parts;
    for (const auto& [number, tag] : tags)
      parts +=
          (parts.empty() ? "" : ",") + formatText(R"({"part_number":%d,"etag":"%s"})", number, tag);
    response = service->answer(ann.request("POST", address, R"({"parts":[)" + parts + "]}"));
    return response.status == 202;
  }
  std::string master() {
    return std::string(service->answer(ann.request("GET", revision + "/master")).body.view());
  }
  size_t countFiles() { return device.disk().list(device.disk().root() + "/service/files").size(); }

  int photo = 0;
  std::string revision, address;
  std::map<int, std::string> tags;
};

TEST_F(UploadsTest, ComeOutRightHoweverTheirPartsCame) {
  constexpr size_t kPart = 1'000'000;
  // In "a1 b2 c2", part 2 is sent twice and its later bytes count, hence "ac".
  const std::pair<const char*, const char*> cases[] = {
      // parts by number, where "|" restarts the service, and the result
      {"a1 b2 c3", "abc"}, {"a1 a1 b2 a1 c3 b2", "abc"}, {"b2 a1", "ab"},   {"a1 b2 c2", "ac"},
      {"a1 b1", "b"},      {"a1 | b2 c3", "abc"},        {"a1 b2 |", "ab"}, {"a1 a2", "aa"}};
  for (const auto& [steps, result] : cases) {
    SCOPED_TRACE(steps);
    begin();
    for (const std::string& step : LkStringUtils::split(steps, " ")) {
      if (step == "|") {
        start();
      } else {
        EXPECT_TRUE(put(step[1] - '0', std::string(kPart, step[0])));
      }
    }
    // Half a part of room is too little even for "a1 b1", so `finish` has to fail, and must keep
    // the parts for the second call.
    device.disk().faults = {.room = kPart / 2};
    EXPECT_FALSE(finish());
    device.disk().faults = {};
    EXPECT_TRUE(finish());
    std::string whole;
    for (const char* each = result; *each; each++) whole += std::string(kPart, *each);
    EXPECT_TRUE(master() == whole);
    EXPECT_EQ(countFiles(), 1U);
    expect(204, ann, "DELETE", kCatalog + "/assets/" + id(photo));
    EXPECT_EQ(countFiles(), 0U);
  }
}

TEST_F(UploadsTest, GoOnWithTheConfirmedPartsWhicheverStepFails) {
  for (const bool isKilled : {false, true}) {
    bool isThrough = false;
    // Each round lets the disk work for one step more, until a whole upload gets through.
    for (uint64_t steps = 0; !isThrough; steps++) {
      SCOPED_TRACE(steps);
      begin();
      auto bytesOf = [&](int part) {
        return "\xff\xd8\xff" + std::to_string(photo) + std::string(1000, static_cast<char>(part));
      };
      auto sendRest = [&] {
        // Skips the parts with a tag, so the second call sends only what wasn't confirmed.
        for (int part : {1, 2, 3})
          if (!tags.contains(part) && !put(part, bytesOf(part))) return false;
        return finish();
      };
      device.disk().faults = {.worksFor = steps};
      isThrough = sendRest();
      if (isKilled) service->close();
      device.disk().faults = {};
      if (isKilled) {
        device.disk().losePower();
        start();
      }
      // A part that is sent now must not get into the file of a `finish` that has failed.
      const auto confirmed = tags;
      if (!isThrough) put(4, "unwanted");
      tags = confirmed;
      const std::string whole = bytesOf(1) + bytesOf(2) + bytesOf(3);
      ASSERT_TRUE(sendRest()) << response.status;
      ASSERT_TRUE(master() == whole);
      begin();
      expect(201, ann, "PUT", revision + "/master", whole, {{"Content-Type", "image/jpeg"}});
      ASSERT_TRUE(master() == whole);
    }
    // Each round uses two photos, so this proves that the loops didn't end after a few rounds.
    EXPECT_GT(photo, 20);
  }
}

TEST_F(UploadsTest, LeaveNoListOfDeletedFilesThatGrows) {
  for (int i = 0; i < 5; i++) {
    begin();
    EXPECT_TRUE(put(1, "\xff\xd8\xff" + std::to_string(i)));
    EXPECT_TRUE(finish());
    start();
  }
  service->close();
  const auto database =
      make<LkDatabase>(device.disk().root() + "/service/service.db", LkDatabaseSchema("1.0"));
  // Five uploads were finished, each followed by a restart, so fewer than five rows means that
  // entries are removed again.
  EXPECT_LT(database->execOnce("SELECT count( * ) AS n FROM givenUp").value()["n"].number(), 5);
  database->close();
}

}  // namespace
}  // namespace talvo::cloud
