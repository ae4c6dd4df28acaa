// A server among strangers: any program on this machine can connect to it.

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <deque>

#include "net/HttpServer.h"

namespace talvo {
namespace {

class Connection {
 public:
  explicit Connection(const HttpServer& server) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(server.port());
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    EXPECT_EQ(connect(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
  }
  Connection(const Connection&) = delete;
  ~Connection() { close(socket_); }

  void send(std::string_view text) const {
    EXPECT_EQ(write(socket_, text.data(), text.size()), text.size());
  }
  /// Returns the status of the next response; 0 if none arrives in this time.
  int status(int milliseconds = -1) const {
    pollfd waiting{.fd = socket_, .events = POLLIN, .revents = 0};
    char text[1000] = "";
    if (poll(&waiting, 1, milliseconds) < 1 || read(socket_, text, sizeof text - 1) < 12) return 0;
    return std::atoi(text + std::string_view("HTTP/1.1 ").size());
  }

 private:
  int socket_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
};

constexpr const char* kGet = "GET / HTTP/1.1\r\nHost: x\r\n\r\n";

TEST(HttpServerThreads, RefusesAStrangerBeforeTheBodyComes) {
  HttpServer server(
      0, [](const HttpRequest&) { return HttpResponse{}; },
      [](const HttpRequest& request) { return request.headers["Name"] == "Ann"; });
  Connection stranger(server);
  stranger.send("POST / HTTP/1.1\r\nHost: x\r\nContent-Length: 99999999999\r\n\r\n");
  EXPECT_EQ(stranger.status(), 401);
  Connection ann(server);
  ann.send("POST / HTTP/1.1\r\nHost: x\r\nName: Ann\r\nContent-Length: 2\r\n\r\nhi");
  EXPECT_EQ(ann.status(), 200);
}

TEST(HttpServerThreads, RequestsCannotTakeAllMemory) {
  HttpServer server(
      0, [](const HttpRequest&) { return HttpResponse{}; }, nullptr, 10);
  Connection honest(server);
  honest.send("POST / HTTP/1.1\r\nHost: x\r\nContent-Length: 11\r\n\r\n");
  EXPECT_EQ(honest.status(), 413);
  // One of these requests doesn't announce its size, and there isn't room for both.
  constexpr const char* kPieces =
      "POST / HTTP/1.1\r\nHost: x\r\nTransfer-Encoding: chunked\r\n\r\n";
  for (int times = 0; times < 3; times++) {
    Connection first(server), second(server);
    first.send(kPieces);
    first.send("8\r\n12345678\r\n");
    EXPECT_EQ(first.status(100), 0);
    second.send("POST / HTTP/1.1\r\nHost: x\r\nContent-Length: 3\r\n\r\n123");
    EXPECT_EQ(second.status(), 0) << "it is cut off";
    first.send("2\r\n90\r\n0\r\n\r\n");
    EXPECT_EQ(first.status(), 200);
  }
}

TEST(HttpServerThreads, ConnectionsCannotTakeAllFilesOfTheProcess) {
  HttpServer server(0, [](const HttpRequest&) { return HttpResponse{}; });
  std::deque<Connection> connections;
  auto isServed = [&] {
    connections.emplace_back(server).send(kGet);
    return connections.back().status(500) == 200;
  };
  while (connections.size() < 1000 && isServed()) continue;
  EXPECT_LT(connections.size(), 300);
  connections.pop_front();
  EXPECT_EQ(connections.back().status(), 200) << "it waits until there is room";
}

TEST(HttpServerThreads, ConnectionsThatSayNothingKeepOthersOutForSecondsOnly) {
  HttpServer server(0, [](const HttpRequest&) { return HttpResponse{}; });
  std::deque<Connection> silent;
  for (int i = 0; i < 300; i++) silent.emplace_back(server).send(i % 2 ? "GET / HTTP/1.1\r\n" : "");
  Connection other(server);
  other.send(kGet);
  EXPECT_EQ(other.status(30'000), 200);
}

}  // namespace
}  // namespace talvo
