#include <arpa/inet.h>
#include <netdb.h>
#include <sys/socket.h>
#include <unistd.h>

#include <filesystem>
#include <future>

#include "core/Mutex.h"
#include "net/CurlHttp.h"
#include "net/HttpServer.h"
#include "platform/linux/LinuxFiles.h"
#include "testing/Simulated.h"

/// Replaces the system's function for libcurl: no name server answers.
int getaddrinfo(const char*, const char*, const addrinfo*, addrinfo**) {
  std::this_thread::sleep_for(std::chrono::seconds(5));
  return EAI_AGAIN;
}

namespace talvo {
namespace {

using Reason = HxHttpClientImp_native::Failure::Reason;

/// A request to a local server, and the events that are reported for it.
class Exchange {
 public:
  Exchange(CurlHttp& http, HttpRequest request, HxHttpClientImp_native::Options options = {})
      : running_(http.getOrPut(std::move(request), options, [this](auto event) {
          Lock lock(mutex_);
          if (auto* progress = std::get_if<HxHttpClientImp_native::Progress>(&event)) {
            received = progress->received;
          } else {
            last_ = std::move(event);
            isOver_.notifyOne();
          }
        })) {}

  HttpResponse response() { return std::get<HttpResponse>(last()); }
  HxHttpClientImp_native::Failure failure() {
    return std::get<HxHttpClientImp_native::Failure>(last());
  }
  size_t received = 0;

 private:
  HxHttpClientImp_native::Event last() {
    Lock lock(mutex_);
    while (!last_) isOver_.wait(mutex_);
    return *last_;
  }
  Mutex mutex_;
  Condition isOver_;
  std::optional<HxHttpClientImp_native::Event> last_ GUARDED_BY(mutex_);
  std::shared_ptr<void> running_;
};

/// A server whose connections are in the hands of the test.
class Listener {
 public:
  class Connection {
   public:
    explicit Connection(int socket) : socket_(socket) {
      char bytes[2000];
      received = std::string(bytes, std::max<ssize_t>(read(socket_, bytes, sizeof bytes), 0));
    }
    ~Connection() { end(); }
    Connection(const Connection&) = delete;
    void end() { close(std::exchange(socket_, -1)); }
    void send(std::string_view bytes) const {
      EXPECT_EQ(::send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL), bytes.size());
    }
    std::string received;  // the request

   private:
    int socket_;
  };

  Listener() {
    address_.sin_family = AF_INET;
    address_.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address_;
    EXPECT_EQ(bind(socket_, reinterpret_cast<sockaddr*>(&address_), size), 0);
    EXPECT_EQ(listen(socket_, 1), 0);
    getsockname(socket_, reinterpret_cast<sockaddr*>(&address_), &size);
    const timeval patience{.tv_sec = 10, .tv_usec = 0};
    setsockopt(socket_, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
  }
  ~Listener() { close(socket_); }
  Listener(const Listener&) = delete;

  std::string url() const { return "http://127.0.0.1:" + std::to_string(ntohs(address_.sin_port)); }
  /// Waits for the next connection and the beginning of its request.
  Connection accept() const { return Connection(::accept(socket_, nullptr, nullptr)); }

 private:
  const int socket_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  sockaddr_in address_{};
};

struct CurlHttpThreadsTest : testing::Test {
  /// Answers with a description of the request, unless the test has set another response.
  HttpResponse answer(const HttpRequest& request) {
    if (response) return *response;
    std::string text = request.method + " " + request.url + " " +
                       std::string(request.headers["X-Test"]) + " " +
                       std::string(request.body.view().substr(0, 20));
    return {.status = 201, .headers = {{"X-Result-Code", "7"}}, .body = text};
  }
  CurlHttp http{std::make_shared<LinuxFiles>("/tmp"), "/tmp"};
  std::optional<HttpResponse> response;
  HttpServer server{0, [this](const HttpRequest& request) { return answer(request); }};
};

TEST_F(CurlHttpThreadsTest, SendsRequestsAndBringsAnswers) {
  const std::string large(3 << 20, 'x');
  for (auto [method, body] : {std::pair{"GET", ""},
                              {"PUT", ""},
                              {"POST", ""},
                              {"DELETE", ""},
                              {"PUT", "text"},
                              {"POST", large.c_str()}}) {
    HttpResponse response = Exchange(http, {.method = method,
                                            .url = server.url() + "/a%20b?c=%2F",
                                            .headers = {{"X-Test", "yes"}},
                                            .body = std::string(body)})
                                .response();
    EXPECT_EQ(response.status, 201);
    EXPECT_EQ(response.headers["x-result-code"], "7");
    EXPECT_EQ(response.body.view(),
              std::string(method) + " /a%20b?c=%2F yes " + std::string(body).substr(0, 20));
  }
  EXPECT_EQ(Exchange(http, {.method = "HEAD", .url = server.url()}).response().body.view(), "");
  // A proxy has compressed the response.
  constexpr std::string_view kHi(
      "\x1f\x8b\x08\x00\x00\x00\x00\x00\x02\x03\xcb\xc8\x04\x00\xac\x2a\x93\xd8\x02\x00\x00\x00",
      22);
  response = {.headers = {{"Content-Encoding", "gzip"}}, .body = std::string(kHi)};
  EXPECT_EQ(Exchange(http, {.url = server.url()}).response().body.view(), "hi");
}

TEST_F(CurlHttpThreadsTest, BringsLargeAnswersInMappedFiles) {
  std::string film(20'000'000, 'x');
  for (size_t i = 0; i < film.size(); i += 1000) film[i] = static_cast<char>(i / 1000);
  response = {.body = film};
  Exchange exchange(http, {.url = server.url()}, {.wantDownloadProgress = true});
  EXPECT_TRUE(exchange.response().body.view() == film);
  EXPECT_EQ(exchange.received, film.size());
  // Somebody has cleared the caches.
  char caches[] = "/tmp/talvo-XXXXXX";
  std::filesystem::remove(mkdtemp(caches));
  CurlHttp homeless(std::make_shared<LinuxFiles>("/tmp"), caches + std::string("/Documents"));
  EXPECT_TRUE(Exchange(homeless, {.url = server.url()}).response().body.view() == film);
  EXPECT_EQ(std::filesystem::remove_all(caches), 2) << "The film isn't kept in memory";
}

TEST_F(CurlHttpThreadsTest, ContinuesALargeDownloadThatBreaksOff) {
  std::string film(5'000'000, 'x');
  for (size_t i = 0; i < film.size(); i += 1000) film[i] = static_cast<char>(i / 1000);
  std::atomic<int> requests = 0;
  std::string tag = "\"1\"";
  // Breaks off after two million bytes each time.
  HttpServer breaking(0, [&](const HttpRequest& request) -> HttpResponse {
    requests++;
    const std::string range(request.headers["Range"]);
    HttpResponse response{.headers = {{"ETag", tag}}, .body = film, .breaksAfter = 2'000'000};
    if (range.empty() || request.headers["If-Range"] != tag) return response;
    const size_t begin = std::stoul(range.substr(std::string_view("bytes=").size()));
    response.status = 206;
    response.headers.add("Content-Range", "bytes " + std::to_string(begin) + "-4999999/5000000");
    response.body = film.substr(begin);
    return response;
  });
  Exchange exchange(http, {.url = breaking.url()}, {.wantDownloadProgress = true});
  const HttpResponse response = exchange.response();
  EXPECT_EQ(response.status, 200);
  EXPECT_TRUE(response.body.view() == film);
  EXPECT_EQ(exchange.received, film.size());
  EXPECT_EQ(requests, 3);

  // The server ignores Range, and is out of order for longer than the timeout.
  requests = 0;
  HttpServer simple(0, [&](const HttpRequest&) -> HttpResponse {
    if (++requests == 2) return {.status = 429, .body = std::string("Busy")};
    if (requests == 3) return {.status = 503, .headers = {{"ETag", "\"busy\""}}, .body = film};
    const size_t end = requests == 1 ? film.size() / 2 : film.npos;
    return {.headers = {{"ETag", tag}}, .body = film, .breaksAfter = end};
  });
  Exchange patient(http, {.url = simple.url()}, {.timeout = 2});
  EXPECT_TRUE(patient.response().body.view() == film);

  // The rest of another file isn't added to what has arrived.
  HttpServer changing(0, [&](const HttpRequest&) {
    return HttpResponse{.headers = {{"ETag", "\"" + std::to_string(requests++) + "\""}},
                        .body = film,
                        .breaksAfter = 2'000'000};
  });
  EXPECT_EQ(Exchange(http, {.url = changing.url()}).failure().reason, Reason::other);
}

TEST_F(CurlHttpThreadsTest, ContinuesADownloadOnlyWithTheSameFileAndOnANewConnection) {
  const std::string photo(20'000, 'x');
  const Listener listener;
  for (std::string tag : {"\"1\"", "\"2\""}) {
    Exchange exchange(http, {.url = listener.url()});
    Listener::Connection breaking = listener.accept();
    Exchange small(http, {.url = listener.url()});
    const Listener::Connection idle = listener.accept();
    idle.send("HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nhi");
    EXPECT_EQ(small.response().body.view(), "hi");
    breaking.send("HTTP/1.1 200 OK\r\nETag: \"1\"\r\nContent-Length: 20000\r\n\r\n" +
                  photo.substr(1));
    breaking.end();
    // Nothing answers on the idle connection any more, as after a change of networks.
    const Listener::Connection next = listener.accept();
    EXPECT_THAT(next.received, testing::HasSubstr("Range: bytes=19999-\r\n"));
    next.send("HTTP/1.1 206 Partial Content\r\nETag: " + tag +
              "\r\nContent-Range: bytes 19999-19999/20000\r\nContent-Length: 1\r\n\r\nx");
    if (tag == "\"1\"") {
      EXPECT_TRUE(exchange.response().body.view() == photo);
    } else {
      EXPECT_EQ(exchange.failure().reason, Reason::other) << "The server has ignored If-Range";
    }
  }
}

TEST_F(CurlHttpThreadsTest, ReportsThatTheServerRefusesTheRestOfADownload) {
  const Listener listener;
  for (std::string body : {"", "expired"}) {
    Exchange exchange(http, {.url = listener.url()}, {.timeout = 3});
    listener.accept().send("HTTP/1.1 200 OK\r\nETag: \"1\"\r\nContent-Length: 20000\r\n\r\nx");
    listener.accept().send("HTTP/1.1 401 Unauthorized\r\nContent-Length: " +
                           std::to_string(body.size()) + "\r\n\r\n" + body);
    const HttpResponse response = exchange.response();
    EXPECT_EQ(response.status, 401);
    EXPECT_EQ(response.body.view(), body);
  }
}

TEST_F(CurlHttpThreadsTest, ReusesNoConnectionThatHasBeenIdleForSeconds) {
  const std::string hi = "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nhi";
  const Listener listener;
  Exchange first(http, {.url = listener.url()});
  const Listener::Connection idle = listener.accept();  // nothing answers on it any more
  idle.send(hi);
  EXPECT_EQ(first.response().body.view(), "hi");
  std::this_thread::sleep_for(std::chrono::seconds(4));
  Exchange second(http, {.url = listener.url()}, {.timeout = 10});
  listener.accept().send(hi);
  EXPECT_EQ(second.response().body.view(), "hi");
}

TEST_F(CurlHttpThreadsTest, CancelsARequestWithoutWaitingForTheNameServer) {
  std::optional<Exchange> exchange(std::in_place, http, HttpRequest{.url = "http://photos.test"});
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  exchange.reset();
  const auto canceledAt = std::chrono::steady_clock::now();
  EXPECT_EQ(Exchange(http, {.url = server.url()}).response().status, 201);
  EXPECT_LT(std::chrono::steady_clock::now() - canceledAt, std::chrono::seconds(3));
}

TEST_F(CurlHttpThreadsTest, SharesNoConnectionAmongRequestsAtATime) {
  const Listener listener;
  const Exchange exchange(http, {.url = "https" + listener.url().substr(4)});
  // The only protocol that the client offers, with the lengths of the list and of the name.
  EXPECT_THAT(listener.accept().received,
              testing::HasSubstr(std::string_view("\0\x09\x08http/1.1", 11)));
}

TEST_F(CurlHttpThreadsTest, IsPatientWithSlowAnswersButNotWithSilence) {
  response = {.body = std::string("0123456789"), .slowness = 2};
  EXPECT_EQ(Exchange(http, {.url = server.url()}, {.timeout = 1}).response().body.view(),
            "0123456789");
  HttpServer silent(0, [](const HttpRequest&, const HttpAnswer&) {});
  EXPECT_EQ(Exchange(http, {.url = silent.url()}, {.timeout = 0.5}).failure().reason,
            Reason::timedOut);
}

TEST_F(CurlHttpThreadsTest, TellsWhatWentWrong) {
  EXPECT_EQ(Exchange(http, {.url = "file:///etc/passwd"}).failure().reason, Reason::impossible);
  EXPECT_EQ(Exchange(http, {.url = "http://a b"}).failure().reason, Reason::impossible);
  EXPECT_THAT(Exchange(http, {.url = "http://127.0.0.1:1"}).failure().message,
              testing::HasSubstr("connect"));
  response = {.body = std::string(1000, 'x')};
  EXPECT_EQ(Exchange(http, {.url = server.url()}, {.most = 1000}).response().status, 200);
  EXPECT_EQ(Exchange(http, {.url = server.url()}, {.most = 999}).failure().message,
            "The response is too large");
  response = {.body = std::string(1000, 'x'), .breaksAfter = 500};
  EXPECT_EQ(Exchange(http, {.url = server.url()}).failure().reason, Reason::other);
}

TEST_F(CurlHttpThreadsTest, TakesNoAnswerThatBreaksOffForAWholeOne) {
  const std::string whole = "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nhi";
  Listener listener;
  for (size_t length = 1; length < whole.size(); length++) {
    Exchange exchange(http, {.url = listener.url()});
    listener.accept().send(whole.substr(0, length));
    EXPECT_EQ(exchange.failure().reason, Reason::other) << length;
  }
}

TEST_F(CurlHttpThreadsTest, TheServerMayEndBeforeItAnswers) {
  std::promise<HttpAnswer> asked;
  auto silent = std::make_unique<HttpServer>(
      0, [&](const HttpRequest&, HttpAnswer answer) { asked.set_value(std::move(answer)); });
  Exchange exchange(http, {.url = silent->url()});
  HttpAnswer late = asked.get_future().get();
  silent = nullptr;
  EXPECT_EQ(exchange.failure().reason, Reason::other);
  late({});
}

}  // namespace
}  // namespace talvo
