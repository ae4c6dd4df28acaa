/*
 * Checks readiness and playback of one video, asset 10, against a simulated service. `setLinks`
 * stores the links that decide which requests are made, `answer` fakes the responses to them, and
 * `play` writes the result as one line to compare. One test goes through a real upload instead, to
 * see which renditions are asked for and whether the resulting URL works by itself.
 */
#include "transfers/HxZuVideoAuth.h"

#include "transfers/UploadFixture.h"
#include "util/LkJsonEncoder.h"

namespace talvo {
namespace {

using HxZuVideoAuth::getStreamingPlaybackAuthInfoP;
using HxZuVideoAuth::isReadyToPlayB;

struct HxZuVideoAuthTest : UploadFixture {
  HxZuVideoAuth::Video video() {
    return {.assetId = id(10),
            .zuUser = user,
            .docStore = store,
            .originalDataPathP = [this](const std::string&) {
              // Reads the member when it is called, so a test can set `originalHere` after it has
              // called `video()`.
              return Promise<std::optional<std::string>>(Outcome::data(originalHere));
            }};
  }
  /// Stores a video with these links. Each leads to "/v1.0/catalogs/" and its name.
  void setLinks(std::initializer_list<const char*> relations) {
    Table links;
    for (std::string relation : relations)
      links.set(relation,
                Table{{"href", "/v1.0/catalogs/" + relation.substr(relation.rfind('/') + 1)}});
    dataOf(store->setServerValueP(
        "asset", id(10),
        {{"_serverProvidedMetadata", Table{{"subtype", "video"}, {"links", links}}}}));
  }
  void answer(const char* path, HttpResponse response) {
    cloud.faults().add({.path = path, .answer = std::move(response)});
  }
  std::string play() {
    auto info = getStreamingPlaybackAuthInfoP(video());
    // Waits for the result. Its text is not used, since it shows a table merely as "table"; the
    // values are written out below.
    outcomeOf(info);
    std::string text(info->outcome().status());
    for (const Value& value : info->outcome().values()) text += ", " + onOneLine(value);
    return text;
  }
  std::optional<std::string> originalHere;
};

TEST_F(HxZuVideoAuthTest, TellsWhetherItCanBePlayed) {
  Behavior isReady = isReadyToPlayB(video());
  auto now = [&] {
    // Lets a change of the document reach the behaviour before it is read.
    world.runFor(1);
    return isReady->valueNow().toText() + " " + onOneLine(isReady->valuesNow()[1]);
  };
  // An image type and no subtype make it no video. `setLinks` then sets the subtype "video", which
  // is enough although the content type stays that of an image.
  edit("asset", 10, R"({importSource = {contentType = "image/jpeg"}})");
  EXPECT_EQ(now(), "false not_video");
  setLinks({});
  EXPECT_EQ(now(), "false uploading");
  setLinks({"/rels/master"});
  EXPECT_EQ(now(), "false transcoding");
  setLinks({"/rels/master", "/rels/rendition_type/720p"});
  EXPECT_EQ(now(), R"(true {["360p"] = false,["720p"] = true,hls = false,["local"] = false,})");
  originalHere = "/photos/a film.mov";
  // The first behaviour has already asked for the path and found none, so a new one is needed to
  // see the original.
  isReady = isReadyToPlayB(video());
  setLinks({});
  EXPECT_EQ(now(), R"(true {["360p"] = false,["720p"] = false,hls = false,["local"] = true,})");
  EXPECT_EQ(play(), R"(data, {auth_type = "none",url = "file:/photos/a%20film.mov",})");
}

TEST_F(HxZuVideoAuthTest, GetsAnAddressThatNeedsNoToken) {
  // The length is given because the text begins with zero bytes, where a C string would end. The
  // literal is in two parts because the "f" would otherwise be read as another digit of the escape
  // \x18.
  const std::string film(
      "\0\0\0\x18"
      "ftypmp42",
      12);
  // The durations are fractions on both sides of ten minutes: 5995/10 is 599.5 seconds and gets
  // one file only, 600/1 is exactly 600 and is also prepared for streaming in pieces.
  for (auto [number, seconds, wanted] :
       {std::tuple{10, "5995, 10", "mpeg4"}, {11, "600, 1", "mpeg4,hls"}}) {
    import(number, film);
    edit("asset", number,
         "{importSource = {contentType = \"video/mp4\"}, video = {duration = {" +
             std::string(seconds) + "}}}");
    sync();
    std::string header;
    // Requests for the other video are in the list too, so they are told apart by the id in the
    // URL. Joining the headers also shows a rendition that was asked for twice.
    for (const cloud::Served& served : cloud.served())
      if (served.request.url.find(id(number)) != std::string::npos)
        header += served.request.headers["X-Generate-Renditions"];
    EXPECT_EQ(header, wanted);
  }
  auto info = getStreamingPlaybackAuthInfoP(video());
  const std::string url(dataOf(info).table()["url"].text());
  // The URL is requested without any headers, as a player would do it, and has to give the whole
  // film.
  EXPECT_EQ(cloud.answer({.url = url}).body.view(), film);
}

// Each case follows one path through the requests. An address in the Location header or in the
// JSON body ends it at once; a 206 leads on to the link for pieces; a missing link leads to the
// request for transcoding, whose refusal decides the error. Responses left empty belong to
// requests that the case doesn't make.
TEST_F(HxZuVideoAuthTest, AsksTheServiceHowToPlayIt) {
  const std::string url = R"({auth_type = "none",url = "https://files.example/1",})";
  const HttpHeaders json{{"Content-Type", "application/json"}};
  auto body = [](const Table& record) { return LkJsonEncoder::encodeWebSafeJson(record); };
  // There is no bucket name among the keys, so "films" in the expected text has to come from the
  // host of the address.
  const Table keys{{"access_key_id", "1"}, {"session_token", "2"}, {"secret_access_key", "3"}};
  const std::string s3 =
      R"(data, {access_key_id = "1",auth_type = "s3",bucket_name = "films",)"
      R"(secret_access_key = "3",session_token = "2",url = "https://films.storage.example/1",})";
  const struct {
    std::initializer_list<const char*> links;
    HttpResponse progressive, hls, transcoding;
    std::string expected;
  } cases[] = {
      {{"/rels/rendition_type/360p"},
       {.status = 302, .headers = {{"location", "https://files.example/1"}}},
       {},
       {},
       "data, " + url},
      {{"/rels/rendition_type/720p"},
       {.headers = json, .body = body(Table{{"url", "https://files.example/1"}})},
       {},
       {},
       "data, " + url},
      {{"/rels/rendition_type/720p"},
       {.headers = json, .body = body(Table{{"error", "too long"}})},
       {},
       {},
       "error, no_hls, too long"},
      {{"/rels/rendition_type/720p", "/rels/rendition_type/hls"},
       {.status = 206},
       {.status = 307,
        .headers = {{"Location", "https://films.storage.example/1"}},
        .body = body(keys)},
       {},
       s3},
      {{"/rels/rendition_type/720p", "/rels/rendition_type/hls"},
       {.status = 206},
       {.status = 307, .headers = {}, .body = body(Table{{"access_key_id", "1"}})},
       {},
       "error, Missing session_token"},
      {{"/rels/latest_revision"}, {}, {}, {.status = 202}, "error, no_hls"},
      {{"/rels/rendition_type/720p", "/rels/latest_revision"},
       {.status = 206},
       {},
       {.status = 202},
       "error, no_hls"},
      {{"/rels/latest_revision"},
       {},
       {},
       {.status = 403, .headers = json, .body = body(Table{{"code", 4302}})},
       "error, not_authorized"},
      {{"/rels/latest_revision"},
       {},
       {},
       {.status = 403, .headers = json, .body = body(Table{{"code", 7}})},
       "error, unknown_code, 7"},
      {{"/rels/latest_revision"},
       {},
       {},
       {.status = 404,
        .headers = json,
        .body = body(Table{{"errors", Table{{"master", Table::list({"does not exist"})}}}})},
       "error, missing_original"},
      {{}, {}, {}, {}, "error, cannot stream because no url"},
  };
  for (const auto& [links, progressive, hls, transcoding, expected] : cases) {
    setLinks(links);
    // The same response is set for both sizes, so a case can have either link.
    answer("*/720p", progressive);
    answer("*/360p", progressive);
    answer("*/hls", hls);
    answer("*/latest_revision/renditions", transcoding);
    EXPECT_EQ(play(), expected);
    // Only cases that ended by asking for transcoding have a POST as their last request. The
    // others have no such header to compare.
    if (const HttpRequest& last = cloud.served().back().request; last.method == "POST")
      EXPECT_EQ(last.headers["X-Generate-Renditions"], links.size() == 2 ? "mpeg4" : "mpeg4,hls");
  }
}

}  // namespace
}  // namespace talvo
