/*
 * Tests CurlHttp over real sockets, against an HttpServer that answers as the test tells it, or a
 * Listener on which the test itself plays the server. Exchange starts a request and turns the
 * events, which arrive on another thread, into calls that block until the final one. Leaving its
 * scope cancels the request. Several tests depend on real time, so their pauses and timeouts must
 * keep their proportions to the client's limits.
 */
#include <arpa/inet.h>
#include <netdb.h>
#include <sys/socket.h>
#include <unistd.h>

#include <future>

#include "core/Mutex.h"
#include "net/CurlHttp.h"
#include "net/HttpServer.h"
#include "platform/linux/LinuxFiles.h"
#include "testing/Simulated.h"

/// Replaces the system's function for libcurl: no name server answers.
int getaddrinfo(const char*, const char*, const addrinfo*, addrinfo**) {
  // Longer than the 3 seconds that the test for canceling allows, so that waiting for this call
  // would make it fail.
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
  // Read this after response() or failure(): their lock makes sure that the handler's writes are
  // visible.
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
  // Declared last, so that it is created after the mutex and the condition that the handler uses,
  // and cancels the request before they are destroyed.
  std::shared_ptr<void> running_;
};

/// A server whose connections are in the hands of the test.
class Listener {
 public:
  class Connection {
   public:
    explicit Connection(int socket) : socket_(socket) {
      char bytes[2000];
      // A single read, so at most 2000 bytes. If it fails, as after an accept() that timed out,
      // the string is empty.
      received = std::string(bytes, std::max<ssize_t>(read(socket_, bytes, sizeof bytes), 0));
    }
    ~Connection() { close(socket_); }
    Connection(const Connection&) = delete;
    void send(std::string_view bytes) const {
      EXPECT_EQ(::send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL), bytes.size());
    }
    std::string received;  // the request

   private:
    const int socket_;
  };

  Listener() {
    address_.sin_family = AF_INET;
    address_.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address_;
    // The port is still 0, so the system picks a free one, which getsockname() then stores for
    // url().
    EXPECT_EQ(bind(socket_, reinterpret_cast<sockaddr*>(&address_), size), 0);
    EXPECT_EQ(listen(socket_, 1), 0);
    getsockname(socket_, reinterpret_cast<sockaddr*>(&address_), &size);
    // On Linux, this limits accept() as well, so a connection that never comes fails the test
    // instead of hanging it.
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
  // Declared after `response`, hence destroyed before it, since the handler reads it.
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
  // Marks every 1000th byte with a value that repeats after 256,000 bytes, so that lost or swapped
  // pieces of the file show up.
  for (size_t i = 0; i < film.size(); i += 1000) film[i] = static_cast<char>(i / 1000);
  response = {.body = film};
  Exchange exchange(http, {.url = server.url()}, {.wantDownloadProgress = true});
  EXPECT_TRUE(exchange.response().body.view() == film);
  // The last report comes at 100 percent, which rounding down gives only for the complete body.
  EXPECT_EQ(exchange.received, film.size());
}

TEST_F(CurlHttpThreadsTest, ReusesNoConnectionThatHasBeenIdleForSeconds) {
  const std::string hi = "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nhi";
  const Listener listener;
  Exchange first(http, {.url = listener.url()});
  // Stays open until the end of the test, so curl can't tell that the connection is useless.
  const Listener::Connection idle = listener.accept();  // nothing answers on it any more
  idle.send(hi);
  EXPECT_EQ(first.response().body.view(), "hi");
  // Longer than the 3 seconds of CURLOPT_MAXAGE_CONN. If curl reused the connection, accept()
  // below would find no new one.
  std::this_thread::sleep_for(std::chrono::seconds(4));
  Exchange second(http, {.url = listener.url()}, {.timeout = 10});
  listener.accept().send(hi);
  EXPECT_EQ(second.response().body.view(), "hi");
}

TEST_F(CurlHttpThreadsTest, CancelsARequestWithoutWaitingForTheNameServer) {
  std::optional<Exchange> exchange(std::in_place, http, HttpRequest{.url = "http://photos.test"});
  // Gives the loop time to start the lookup, so that the request isn't canceled while still in the
  // queue.
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  exchange.reset();
  const auto canceledAt = std::chrono::steady_clock::now();
  EXPECT_EQ(Exchange(http, {.url = server.url()}).response().status, 201);
  EXPECT_LT(std::chrono::steady_clock::now() - canceledAt, std::chrono::seconds(3));
}

TEST_F(CurlHttpThreadsTest, SharesNoConnectionAmongRequestsAtATime) {
  const Listener listener;
  // With https, the first bytes are curl's TLS greeting, which lists the protocols in the clear.
  // The 9 below is one length byte and eight letters; offering a second protocol would make it
  // larger.
  const Exchange exchange(http, {.url = "https" + listener.url().substr(4)});
  // The only protocol that the client offers, with the lengths of the list and of the name.
  EXPECT_THAT(listener.accept().received,
              testing::HasSubstr(std::string_view("\0\x09\x08http/1.1", 11)));
}

TEST_F(CurlHttpThreadsTest, IsPatientWithSlowAnswersButNotWithSilence) {
  response = {.body = std::string("0123456789"), .slowness = 2};
  EXPECT_EQ(Exchange(http, {.url = server.url()}, {.timeout = 1}).response().body.view(),
            "0123456789");
  // Never answers, so that no bytes arrive and the 0.5 seconds run out.
  HttpServer silent(0, [](const HttpRequest&, const HttpAnswer&) {});
  EXPECT_EQ(Exchange(http, {.url = silent.url()}, {.timeout = 0.5}).failure().reason,
            Reason::timedOut);
}

TEST_F(CurlHttpThreadsTest, TellsWhatWentWrong) {
  // Refused by CURLOPT_PROTOCOLS_STR, before the file is touched.
  EXPECT_EQ(Exchange(http, {.url = "file:///etc/passwd"}).failure().reason, Reason::impossible);
  EXPECT_EQ(Exchange(http, {.url = "http://a b"}).failure().reason, Reason::impossible);
  EXPECT_THAT(Exchange(http, {.url = "http://127.0.0.1:1"}).failure().message,
              testing::HasSubstr("connect"));
  response = {.body = std::string(1000, 'x')};
  // The limit itself is still allowed; one byte more isn't.
  EXPECT_EQ(Exchange(http, {.url = server.url()}, {.most = 1000}).response().status, 200);
  EXPECT_EQ(Exchange(http, {.url = server.url()}, {.most = 999}).failure().message,
            "The response is too large");
  response = {.body = std::string(1000, 'x'), .breaksAfter = 500};
  EXPECT_EQ(Exchange(http, {.url = server.url()}).failure().reason, Reason::other);
}

TEST_F(CurlHttpThreadsTest, TakesNoAnswerThatBreaksOffForAWholeOne) {
  const std::string whole = "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nhi";
  Listener listener;
  // Covers 1 to 39 of the 40 bytes. Up to 37, the blank line is incomplete, which
  // areHeadersComplete_ reveals. From 38, curl misses some of the two announced bytes.
  for (size_t length = 1; length < whole.size(); length++) {
    Exchange exchange(http, {.url = listener.url()});
    // The temporary connection closes at the end of this statement, which breaks off the response.
    listener.accept().send(whole.substr(0, length));
    EXPECT_EQ(exchange.failure().reason, Reason::other) << length;
  }
}

TEST_F(CurlHttpThreadsTest, TheServerMayEndBeforeItAnswers) {
  // Carries the answer object out of the handler, so that the test can use it after the server is
  // gone.
  std::promise<HttpAnswer> asked;
  auto silent = std::make_unique<HttpServer>(
      0, [&](const HttpRequest&, HttpAnswer answer) { asked.set_value(std::move(answer)); });
  Exchange exchange(http, {.url = silent->url()});
  HttpAnswer late = asked.get_future().get();
  silent = nullptr;
  EXPECT_EQ(exchange.failure().reason, Reason::other);
  // Answering for a server that no longer exists must do no harm.
  late({});
}

}  // namespace
}  // namespace talvo
