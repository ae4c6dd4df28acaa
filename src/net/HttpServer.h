#pragma once

// An HTTP server for programs on this machine. It passes each request to a handler, which may
// answer at once or later, from any thread, or never.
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
  /// A function that decides whether to accept a request. It is called when the headers have
  /// arrived, but not the body.
  using RequestFilter = std::function<bool(const HttpRequest&)>;
  /// The default limit for the bodies of all requests at a time, in bytes. They are kept in memory.
  static constexpr size_t kMost = size_t{1} << 30;

  /// Starts the server. Port 0 stands for any free port. Raises an Error if the port is taken. The
  /// handler and the filter are called on the server's thread, and must not block it. A request
  /// that the filter refuses gets the status 401.
  ///
  /// `most` limits the bodies of all requests at a time, in bytes. A request that announces a
  /// larger body gets the status 413. A connection is closed if its next bytes would exceed the
  /// limit.
  HttpServer(uint16_t port, HttpHandler handler, RequestFilter accepts = nullptr,
             size_t most = kMost);
  /// Closes all connections. Handlers may still answer, but nothing is sent any more.
  ~HttpServer();

  uint16_t port() const noexcept { return port_; }
  std::string url() const { return "http://127.0.0.1:" + std::to_string(port_); }

 private:
  class Daemon;
  const std::unique_ptr<Daemon> daemon_;
  const uint16_t port_;
};

}  // namespace talvo
