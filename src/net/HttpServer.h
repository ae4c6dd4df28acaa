#pragma once

// An HTTP server for programs on this machine. Each request goes to a function, which may answer it
// later, from any thread, or never.
//
//   HttpServer server(8080, [](const HttpRequest& request) {
//     return HttpResponse{.body = "You asked for " + request.url};
//   });

#include <cstdint>
#include <memory>

#include "platform/HttpMessages.h"

namespace talvo {

class HttpServer {
 public:
  /// Whether to hear a request out, whose body hasn't come yet.
  using Doorkeeper = std::function<bool(const HttpRequest&)>;
  /// Bytes of all requests that are there at a time, since they lie in memory.
  static constexpr size_t kMost = size_t{1} << 30;

  /// Port 0 stands for any free one. Raises an Error when the port is taken. The handler is called
  /// on the server's thread, which it must not hold up; so is the doorkeeper. Who isn't let in gets
  /// the status 401, who announces too much 413; others are cut off when there is too much.
  HttpServer(uint16_t port, HttpHandler handler, Doorkeeper letsIn = nullptr, size_t most = kMost);
  /// Breaks off what is under way. Answers may still come.
  ~HttpServer();

  uint16_t port() const noexcept { return port_; }
  std::string url() const { return "http://127.0.0.1:" + std::to_string(port_); }

 private:
  class Daemon;
  const std::unique_ptr<Daemon> daemon_;
  const uint16_t port_;
};

}  // namespace talvo
