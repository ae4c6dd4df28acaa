/*
 * Tests requests from `getP` and `putP` through the worker to a simulated server and back. The
 * fixture's server records what arrives and answers at once, or keeps the answers until a test
 * calls `finish`. Time is simulated as well, so timeouts and queues are tested by advancing the
 * world. Two tests go around the usual path: one swaps the transport and talks to the worker
 * directly, and one reads the printed log.
 */
#include "net/HxHttpClient.h"

#include "core/LkLogging.h"
#include "net/HxHttpClientImp.h"
#include "net/NetModules.h"
#include "platform/HxHttpClientImp_native.h"
#include "platform/HxPlatformInfo.h"
#include "runtime/workers/HxWorkerThread.h"
#include "testing/Documents.h"
#include "testing/ErrorOf.h"
#include "testing/Simulated.h"
#include "util/LkData.h"

namespace talvo {
namespace {

using HxHttpClient::getP;
using HxHttpClient::putP;
using HxHttpClient::Queue;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

const std::string kServer = "https://photos.example";

// Tests change `response` before a request, or while one is under way, to decide what the server
// says next.
struct HxHttpClientTest : sim::Simulated {
  HxHttpClientTest() {
    NetModules::addTo(device.process().modules());
    world.network().slowest = world.network().fastest;  // so that requests arrive in their order
    device.serve(kServer, [this](HttpRequest request, const HttpAnswer& answer) {
      // Recorded before answering, so a test that has an outcome also finds its request. The
      // answer is stored even if it has been used, which keeps the indexes of `answers` in line
      // with the order of arrival.
      requests.push_back(std::move(request));
      if (isPrompt) answer(response);
      answers.push_back(answer);
    });
  }

  /// An outcome with body and info as texts.
  static std::string textOf(const Outcome& outcome) {
    std::string text(outcome.status());
    for (const Value& value : outcome.values()) text += ", " + onOneLine(value);
    return text;
  }
  // `outcomeOf` is called to let the world run until there is an outcome, which is then read from
  // the result itself.
  std::string answerTo(const HttpResult& result) {
    outcomeOf(result);
    return textOf(result->outcome());
  }

  /// Requests /1, /2 and so on.
  void begin(int from, int to, Queue queue = Queue::oldestFirst) {
    // Keeps weak references, so that the list doesn't hold the actions itself while a test can
    // still close one. The action for /7 is at index 6 if the paths begin with 1.
    for (int i = from; i <= to; i++)
      running.push_back(getP(kServer + "/" + std::to_string(i), {}, queue)
                            ->whenResolvedDo([](const Outcome&) {})
                            ->runUntilDone());
  }
  /// Makes the server answer its requests number `from` to `to`.
  void finish(size_t from, size_t to) {
    // Counts from 1 in the order of arrival over the whole test, which can differ from the number
    // in the path.
    for (size_t i = from; i <= to; i++) answers[i - 1](response);
  }
  /// Returns the paths that are requested within the next second.
  std::string asked() {
    // Takes the recorded requests away, so the next call shows only newer ones.
    world.runFor(1);
    std::string paths;
    for (const HttpRequest& request : std::exchange(requests, {}))
      paths += request.url.substr(kServer.size() + 1) + " ";
    return paths;
  }

  HttpResponse response{.body = std::string("Norway")};
  bool isPrompt = true;
  std::vector<HttpRequest> requests;
  std::vector<HttpAnswer> answers;
  std::vector<Weak<LkPromiseAction>> running;
};

TEST_F(HxHttpClientTest, GivesBodyAndInfo) {
  response.headers = {{"content-type", "text/plain"},
                      {"ETAG", "7"},
                      {"www-authenticate", "Bearer"},
                      {"Set-cookie", "a=1"},
                      {"set-Cookie", "b=2, 3"}};
  // Names appear in their usual form whatever the server's spelling. Two cookie headers stay as
  // they are, so "b=2, 3" isn't split.
  EXPECT_EQ(answerTo(getP(kServer)),
            R"(data, Norway, {["Content-Type"] = "text/plain",ETag = "7",)"
            R"(["Set-Cookie"] = {"a=1","b=2, 3",},["WWW-Authenticate"] = "Bearer",)"
            R"(status_code = "200",})");
  // A single header may hold several joined cookies, so this one is split.
  response.headers = {{"Set-Cookie", "a=1, b=2"}};
  EXPECT_EQ(answerTo(getP(kServer)),
            R"(data, Norway, {["Set-Cookie"] = {"a=1","b=2",},status_code = "200",})");
}

// Covers how status, options and failures of the transport shape the outcome. With both options
// set, an error arrives as data.
TEST_F(HxHttpClientTest, GivesErrorsInTheFormThatIsAskedFor) {
  const struct {
    int status;
    HttpOptions options;
    const char* expected;
  } cases[] = {
      {204, {}, R"(data, Norway, {status_code = "204",})"},
      {404, {}, R"(error, Norway, {status_code = "404",})"},
      {404, {.returnHttpErrorsAsStatusCode = true}, "error, 404"},
      {500,
       {.returnHttpErrorsAsData = true, .returnHttpErrorsAsStatusCode = true},
       R"(data, Norway, {status_code = "500",})"},
  };
  for (const auto& [status, options, expected] : cases) {
    response.status = status;
    EXPECT_EQ(answerTo(getP(kServer, options)), expected);
  }
  response.breaksAfter = 3;
  // A broken connection has a message but no code, so both the info and the details are nil.
  EXPECT_EQ(answerTo(getP(kServer)), "error, The connection broke, nil, nil");
  // From here on the server stays silent, so only the timeout can end the next request.
  isPrompt = false;
  double begun = world.now();
  EXPECT_EQ(answerTo(getP(kServer, {.timeout = 5})),
            R"(error, The request timed out, nil, {errorCodeString = "hx_err_timeout",})");
  // Shows that the timeout of 5 is used and not the default of 60.
  EXPECT_LT(world.now() - begun, 6);
  // None of these names a web server by http or https, so they fail before the transport is asked.
  for (const char* url : {"file:///etc/passwd", "ftp://photos.example", "photos.example", ""})
    EXPECT_THAT(answerTo(getP(url)), HasSubstr("Unable to create request (bad url?)"));
  // Wrong data makes `putP` itself throw, instead of giving a promise with an error.
  EXPECT_EQ(errorOf([] { (void)putP(kServer, 7); }),
            "HxHttpClient.putP: expected a text or a data blob, got number");
}

TEST_F(HxHttpClientTest, SendsMethodHeadersAndBody) {
  const std::string path = device.disk().root() + "/original";
  // The parts have 20, 9 and 30 characters. Offset 21 with length 9 therefore gives "Post Data",
  // and offset 50 leaves the ten characters of "Characters". Asking for 20 from there must fail,
  // as the file has too few.
  const std::string text = "Twenty Ignored CharsPost DataThirty More Ignored Characters";
  device.disk().openToAppend(path)->write(text);
  const auto file = HttpOptions::DataFormat::filePath;
  const struct {
    Value data;
    HttpOptions options;
    std::string expected;
  } cases[] = {
      {{}, {.requestMethod = "GET"}, "GET "},
      {"text", {}, "PUT text"},
      {"text", {.requestMethod = "POST", .offset = 1}, "POST text"},
      {text, {.offset = 21, .length = 9}, "PUT Post Data"},
      {LkData::make(text), {.offset = 21, .length = 9}, "PUT Post Data"},
      {path, {.dataFormat = file, .offset = 21, .length = 9}, "PUT Post Data"},
      {path, {.dataFormat = file, .offset = 50}, "PUT Characters"},
      {path, {.dataFormat = file}, "PUT " + text},
  };
  for (const auto& [data, options, expected] : cases) {
    answerTo(putP(kServer, data, options));
    // Stops the test here if nothing arrived, since the next lines read the first element.
    ASSERT_EQ(requests.size(), 1);
    EXPECT_EQ(requests[0].method + " " + std::string(requests[0].body.view()), expected);
    EXPECT_EQ(requests[0].headers["User-Agent"],
              HxHttpClientImp::userAgent(HxPlatformInfo::current()));
    // Otherwise the next case would look at this request again.
    requests.clear();
  }
  // A photo that shrinks while it is sent must not seem whole.
  EXPECT_THAT(answerTo(putP(kServer, path, {.dataFormat = file, .offset = 50, .length = 20})),
              HasSubstr("has changed"));
  // A file that doesn't exist gives an error as its outcome too.
  EXPECT_THAT(answerTo(putP(kServer, path + "x", {.dataFormat = file})), HasSubstr("Can't read"));

  // The header with a line break disappears entirely, including the part that looks like a second
  // header. The given "User-Agent" replaces the app's own, and "Cache-Control" is added because it
  // is absent.
  answerTo(getP(kServer, {.requestHeaders = {{"User-Agent", "Test"},
                                             {"X-Type", "jpeg\r\nAuthorization: other"},
                                             {"Accept", "image/jpeg"}}}));
  ASSERT_EQ(requests.size(), 1);
  std::string headers;
  for (const auto& [name, value] : requests[0].headers) headers += name + ": " + value + "; ";
  EXPECT_EQ(headers, "User-Agent: Test; Accept: image/jpeg; Cache-Control: no-cache; ");
}

TEST_F(HxHttpClientTest, LeavesOutHeadersThatScriptsGetWrong) {
  // Three entries are malformed: a number as the name, a table as the value, and a text in place
  // of a record. They mustn't keep the last one from being sent.
  const Table record = tableOf(
      R"({requestHeaders = {{header = 7, value = "a"}, {header = "X-Type", value = {}}, "b",)"
      R"( {header = "Accept", value = "image/jpeg"}}})");
  answerTo(getP(kServer, HttpOptions::of(record)));
  ASSERT_EQ(requests.size(), 1);
  EXPECT_EQ(requests[0].headers["Accept"], "image/jpeg");
  EXPECT_FALSE(requests[0].headers.find("X-Type"));
}

TEST_F(HxHttpClientTest, IntroducesItselfWithAVersion) {
  // The first element names `std::pair`, which gives the plain braces after it their type.
  for (auto [build, expected] : {std::pair{"1.2", "1.2.0"},
                                 {"1.2.3", "1.2.3"},
                                 {"7", "7.0.0"},
                                 {"7b", "7.0.0b"},
                                 {"1.2b", "1.2.0b"},
                                 {"beta", "0.0.beta"}}) {
    HxPlatformInfo platform;
    platform.isAndroid = true;
    platform.build = build;
    EXPECT_EQ(
        HxHttpClientImp::userAgent(platform),
        "Tanbury Foundation Client(" + std::string(expected) + ";Unknown;Unknown;Android;?.?.?)");
  }
  // With no information at all, the version comes from the defaults "0.0" and ".Dev".
  EXPECT_THAT(HxHttpClientImp::userAgent({}), HasSubstr("Client(0.0.Dev;"));
}

TEST_F(HxHttpClientTest, FollowsRedirectsButKeepsTheToken) {
  // One server has another host and one only another port. Both count as a different origin, so
  // neither may get the token. They record into the same list as the main server.
  for (const char* other : {"https://other.example", "https://photos.example:8443"})
    device.serve(other, [this](const HttpRequest& request) {
      requests.push_back(request);
      return HttpResponse{};
    });
  // The header is written in lower case and read as "Authorization" below, so its removal mustn't
  // depend on the spelling.
  const HttpOptions post{.requestMethod = "POST", .requestHeaders = {{"authorization", "token"}}};
  const struct {
    int status;
    const char* location;
    std::string expected;
  } cases[] = {
      {307, "/b", "POST /b token text"},
      {303, "/b", "GET /b token "},
      {302, "b", "GET /b token "},
      {307, "https://other.example/b", "POST /b  text"},
      {307, "https://photos.example:8443/b", "POST /b  text"},
  };
  // Expected texts have the form "method path token body". A missing token leaves two blanks, and
  // a body that was dropped leaves one at the end.
  for (const auto& [status, location, expected] : cases) {
    response = {.status = status, .headers = {{"location", location}}};
    Promise result = putP(kServer + "/a", "text", post);
    result->runUntilDone();
    // Waits until the server has sent the redirect but the request it leads to hasn't arrived.
    world.runUntil([&] { return requests.size() == 1; });
    // Without this, the main server would answer the second request with the same redirect.
    response = {};
    outcomeOf(result);
    ASSERT_EQ(requests.size(), 2);
    const HttpRequest& second = requests[1];
    EXPECT_EQ(second.method + " " + second.url.substr(second.url.rfind('/')) + " " +
                  std::string(second.headers["Authorization"]) + " " +
                  std::string(second.body.view()),
              expected);
    requests.clear();
  }

  // The server leads back to itself, so only the limit ends the request.
  response = {.status = 302, .headers = {{"Location", kServer}}};
  EXPECT_THAT(answerTo(getP(kServer)), HasSubstr("redirected too many times"));
  EXPECT_THAT(answerTo(getP(kServer, {.followRedirects = false})), HasSubstr("\"302\""));
  // The target of a redirect is checked like the first address, so it can't lead to a local file.
  response = {.status = 302, .headers = {{"Location", "file:///etc/passwd"}}};
  EXPECT_THAT(answerTo(getP(kServer)), HasSubstr("Unable to create request"));
}

// Five requests may be under way, and each one that ends makes room for the next.
TEST_F(HxHttpClientTest, SendsFiveAtATime) {
  isPrompt = false;
  begin(1, 20);
  EXPECT_EQ(asked(), "1 2 3 4 5 ");
  // Two answers make room for two requests, though /1 is still open.
  finish(2, 3);
  EXPECT_EQ(asked(), "6 7 ");
  // /7 is under way, so closing it frees a place for /8. /9 is still waiting and just leaves the
  // queue, which is why /10 comes after /8 later.
  running[7 - 1].lock()->close();
  running[9 - 1].lock()->close();
  EXPECT_EQ(asked(), "8 ");
  // With the three seconds before and the one after, 15 seconds pass without an answer to /1, /4
  // and /5. Then these three give up their places, while the later /6 and /8 still hold theirs.
  world.runFor(11);
  EXPECT_EQ(asked(), "");
  EXPECT_EQ(asked(), "10 11 12 ");  // the first ones don't count any longer
}

// The low requests begin first and take five places, and the high ones get five of their own.
// After that, no low request starts while a high one is waiting or under way.
TEST_F(HxHttpClientTest, SendsWhatIsHighFirst) {
  isPrompt = false;
  begin(1, 20, Queue::low);
  begin(101, 110, Queue::high);
  EXPECT_EQ(asked(), "1 2 3 4 5 101 102 103 104 105 ");
  // The first six to arrive were /1 to /5 and /101. Only the place of /101 is filled again, as
  // high requests are still open.
  finish(1, 6);
  EXPECT_EQ(asked(), "106 ");
  finish(7, 11);
  EXPECT_EQ(asked(), "107 108 109 110 ");
  // Answers /107 to /109. /110 is still open and holds back the low ones until the next step.
  finish(12, 14);
  EXPECT_EQ(asked(), "");
  finish(15, 15);
  EXPECT_EQ(asked(), "6 7 8 9 10 ");
}

TEST_F(HxHttpClientTest, SendsTheNewestFirstWhereItIsWanted) {
  isPrompt = false;
  begin(1, 8, Queue::newestFirst);
  // The first five find free places, so they go out in order. The queue's order shows only in
  // those that wait: of /6, /7 and /8, the newest two come first.
  EXPECT_EQ(asked(), "1 2 3 4 5 ");
  finish(1, 2);
  EXPECT_EQ(asked(), "8 7 ");
}

// `getP` alone sends nothing. The request starts once something runs the promise.
TEST_F(HxHttpClientTest, SendsNothingThatNobodyWaitsFor) {
  Promise result = getP(kServer + "/1");
  EXPECT_EQ(asked(), "");
  result->runUntilDone();
  EXPECT_EQ(asked(), "1 ");
}

TEST_F(HxHttpClientTest, TellsItsProgress) {
  response = {.body = std::string(1000, 'x'), .slowness = 10};
  HttpDownload download = getP(kServer, {.wantDownloadProgress = true});
  std::vector<double> seen;
  // The total may be 0, in which case a division would give no usable share.
  Behavior sink = download.progressB->onDataB(
      [&](double received, double total) { seen.push_back(total > 0 ? received / total : 0); });
  outcomeOf(download);
  // Exact comparison works because dividing whole numbers, such as 300 by 1000, gives the same
  // nearest double as the literal .3.
  EXPECT_THAT(seen, ElementsAre(0, .1, .2, .3, .4, .5, .6, .7, .8, .9, 1));
}

/// A transport that takes only four bytes of a body at a time.
struct NarrowTransport final : HxHttpClientImp_native {
  // Asks for the first piece before it returns, so the client's side must cope with events that
  // come this early.
  std::shared_ptr<void> getOrPut(HttpRequest, Options,
                                 std::function<void(Event)> handler) override {
    report = std::move(handler);
    report(ChunkRequest{.number = 1, .start = 0, .size = 4});
    return std::make_shared<int>();
  }
  // Appends the chunk, confirms it, and then either asks for the next or finishes. A chunk of
  // fewer than four bytes marks the end, so a body of exactly eight would end with an empty third
  // chunk.
  void uploadChunk(const std::shared_ptr<void>&, uint64_t number, SharedBytes chunk) override {
    body += chunk.view();
    report(ChunkDone{number});
    if (chunk.view().size() < 4) return report(HttpResponse{.body = body});
    report(ChunkRequest{.number = number + 1, .start = body.size(), .size = 4});
  }
  std::function<void(Event)> report;
  std::string body;
};

TEST_F(HxHttpClientTest, BringsABodyInPiecesToATransportThatAsksForThem) {
  // Must come before the worker starts, because the worker looks up its transport when its state
  // is created.
  device.process().provide<HxHttpClientImp_native>(std::make_shared<NarrowTransport>());
  auto worker = make<HxWorkerThread>("HxHttpClientImp");
  // Speaks to the worker directly, so that the test itself can answer the requests for chunks. The
  // body is left absent here and comes only in pieces.
  Event news = worker->requestE(HxHttpClientImp::getOrPut(kServer, {.requestMethod = "PUT"}, {}));
  std::vector<AnyPromise> sent;
  std::string result;
  const std::string text = "Post Data";
  Event sink = news->onDataE([&](std::string_view kind, Args values) {
    if (kind == "result") result = textOf(Outcome(values[0].text(), values.from(1)));
    if (kind != "chunkrequest") return;
    const Table& piece = values[1].table();
    const auto start = static_cast<size_t>(piece["start"].number());
    // `substr` stops at the end of the text, so the last piece, from 8 with size 4, is the single
    // character "a".
    sent.push_back(worker->requestP(HxHttpClientImp::uploadChunk(
        static_cast<uint64_t>(values[0].number()), static_cast<uint64_t>(piece["number"].number()),
        text.substr(start, static_cast<size_t>(piece["size"].number())))));
    sent.back()->runUntilDone();
  });
  EXPECT_TRUE(world.runUntil([&] { return !result.empty(); }));
  EXPECT_EQ(result, R"(data, Post Data, {status_code = "200",})");
  // Nine characters make pieces of 4, 4 and 1.
  ASSERT_EQ(sent.size(), 3);
  EXPECT_EQ(outcomeOf(sent[1]), "data, done");
  // The first request of this worker has the number 1 and has ended, so a late piece gets an error
  // instead of waiting forever.
  EXPECT_EQ(outcomeOf(worker->requestP(HxHttpClientImp::uploadChunk(1, 4, "late"))),
            "error, The request has ended");
  worker->close();
}

TEST_F(HxHttpClientTest, KeepsSecretsOutOfLogs) {
  // At this level both the line about the request and the one about the HTTP error are printed.
  device.process().shared<LogDefaults>().level = Log::Level::DEBUG;
  // Status 403 makes the response appear in the log, and its "Location" is logged but not
  // followed. The marker stands in the address, a request header, the target and a cookie, so each
  // of these must be masked.
  response = {
      .status = 403,
      .headers = {{"Location", kServer + "?access_token=S3CRET"}, {"Set-Cookie", "S3CRET"}}};
  answerTo(getP(kServer + "?client_secret=S3CRET&a=b&access_token=S3CRET",
                {.requestHeaders = {{"authorization", "S3CRET"}}}));
  std::string log;
  for (const std::string& line : device.printed()) log += line + "\n";
  // Other parameters, such as a=b, stay readable.
  EXPECT_THAT(log, HasSubstr("client_secret=***&a=b&access_token=***"));
  EXPECT_THAT(log, HasSubstr("HTTP error on"));
  EXPECT_THAT(log, Not(HasSubstr("S3CRET")));
}

TEST_F(HxHttpClientTest, ComparesContentTypes) {
  auto isJson = [](const char* type) {
    return HxHttpClient::responseContentTypeIsJson(Table{{"Content-Type", type}});
  };
  EXPECT_TRUE(isJson("application/json"));
  EXPECT_TRUE(isJson("application/json;params=params33"));
  // The type must end there or be followed by parameters; a common beginning isn't enough.
  EXPECT_FALSE(isJson("application/jsonHaHaJustKiddingNoImNotJSON"));
  // Neither an absent info, as after a failed transport, nor one without the header counts as
  // JSON.
  EXPECT_FALSE(HxHttpClient::responseContentTypeIsJson({}));
  EXPECT_FALSE(HxHttpClient::responseContentTypeIsJson(Table()));
}

}  // namespace
}  // namespace talvo
