#include "net/HttpServer.h"

#include <arpa/inet.h>
#include <microhttpd.h>

#include <algorithm>
#include <charconv>
#include <cstring>
#include <optional>
#include <set>
#include <thread>

#include "core/Error.h"
#include "core/Mutex.h"

namespace talvo {

namespace {

// Every program on this machine can connect, and each connection needs a file descriptor.
constexpr unsigned kMostConnections = 200;
// A connection is closed after so many seconds without a byte, unless a handler is working on its
// response. A client that sends no request at all must not keep out the others.
constexpr unsigned kTimeout = 60;
constexpr unsigned kHeadersTimeout = 5;

/// A request and its response. The server library and the handler share it.
struct Exchange {
  enum class Stage : uint8_t { begun, receiving, dispatched };
  Stage stage = Stage::begun;
  HttpRequest request;
  std::string body;
  size_t received = 0;  // of the body

  Mutex mutex;
  MHD_Connection* waiting GUARDED_BY(mutex) = nullptr;  // the connection, while it is suspended
  std::optional<HttpResponse> response;  // only read once the connection has been resumed

  /// Resumes the connection, if it still waits. Without an answer the connection is closed.
  void resume(std::optional<HttpResponse> answer) {
    Lock lock(mutex);
    if (!waiting) return;
    response = std::move(answer);
    MHD_resume_connection(std::exchange(waiting, nullptr));
  }
};
using Shared = std::shared_ptr<Exchange>;

/// Sends the body of a response, as slowly and as incompletely as the response asks for.
struct Sender {
  HttpResponse response;

  ssize_t send(uint64_t position, char* room, size_t most) const {
    constexpr size_t kPieces = 10;
    std::string_view rest = response.body.view().substr(0, response.breaksAfter).substr(position);
    if (rest.empty()) return MHD_CONTENT_READER_END_WITH_ERROR;
    if (response.slowness > 0) {
      std::this_thread::sleep_for(std::chrono::duration<double>(response.slowness / kPieces));
      most = std::min(most, response.body.view().size() / kPieces + 1);
    }
    most = std::min(most, rest.size());
    std::memcpy(room, rest.data(), most);
    return static_cast<ssize_t>(most);
  }
};

MHD_Result queue(MHD_Connection* connection, HttpResponse answer) {
  const auto status = static_cast<unsigned>(answer.status);
  const size_t size = answer.body.view().size();
  auto* sender = new Sender{std::move(answer)};
  MHD_Response* response = MHD_create_response_from_callback(
      size, 1 << 18,
      [](void* sender, uint64_t position, char* room, size_t most) {
        return static_cast<Sender*>(sender)->send(position, room, most);
      },
      sender, [](void* sender) { delete static_cast<Sender*>(sender); });
  for (const auto& [name, value] : sender->response.headers)
    MHD_add_response_header(response, name.c_str(), value.c_str());
  MHD_Result result = MHD_queue_response(connection, status, response);
  MHD_destroy_response(response);
  return result;
}

}  // namespace

class HttpServer::Daemon {
 public:
  Daemon(uint16_t port, HttpHandler handler, RequestFilter accepts, size_t most)
      : handler_(std::move(handler)), accepts_(std::move(accepts)), most_(most) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    daemon_ = MHD_start_daemon(
        MHD_USE_AUTO_INTERNAL_THREAD | MHD_ALLOW_SUSPEND_RESUME, port, nullptr, nullptr, &respond,
        this, MHD_OPTION_SOCK_ADDR, &address, MHD_OPTION_URI_LOG_CALLBACK, &begin, this,
        MHD_OPTION_NOTIFY_COMPLETED, &end, this, MHD_OPTION_CONNECTION_LIMIT, kMostConnections,
        MHD_OPTION_CONNECTION_TIMEOUT, kHeadersTimeout, MHD_OPTION_END);
    if (!daemon_)
      throw Error("The port " + std::to_string(port) +
                  " can't be opened; another program may be using it");
  }
  ~Daemon() {
    Lock lock(mutex_);
    isEnding_ = true;
    auto waiting = std::exchange(waiting_, {});
    lock.unlock();
    for (const Shared& exchange : waiting) exchange->resume(std::nullopt);
    MHD_stop_daemon(daemon_);
  }
  uint16_t port() const { return MHD_get_daemon_info(daemon_, MHD_DAEMON_INFO_BIND_PORT)->port; }

 private:
  static void* begin(void*, const char* url, MHD_Connection*) {
    auto exchange = std::make_shared<Exchange>();
    exchange->request.url = url;
    return new Shared(std::move(exchange));
  }
  static void end(void* self, MHD_Connection*, void** state, MHD_RequestTerminationCode) {
    std::unique_ptr<Shared> exchange(static_cast<Shared*>(*state));
    if (exchange) static_cast<Daemon*>(self)->release(*exchange);
  }
  /// Called when the headers have arrived, for each piece of the body, at the end of the body, and
  /// once more when a suspended connection is resumed.
  static MHD_Result respond(void* self, MHD_Connection* connection, const char*, const char* method,
                            const char*, const char* bytes, size_t* size, void** state) {
    const Shared& exchange = *static_cast<Shared*>(*state);
    switch (exchange->stage) {
      case Exchange::Stage::begun:
        exchange->stage = Exchange::Stage::receiving;
        exchange->request.method = method;
        MHD_get_connection_values(connection, MHD_HEADER_KIND, &addHeader, &exchange->request);
        return static_cast<Daemon*>(self)->checkHeaders(connection, exchange->request);
      case Exchange::Stage::receiving:
        if (*size == 0) return static_cast<Daemon*>(self)->dispatch(connection, exchange);
        return static_cast<Daemon*>(self)->receive(*exchange, {bytes, std::exchange(*size, 0)});
      case Exchange::Stage::dispatched:
        return exchange->response ? queue(connection, std::move(*exchange->response)) : MHD_NO;
    }
    return MHD_NO;
  }
  static MHD_Result addHeader(void* request, MHD_ValueKind, const char* name, const char* value) {
    static_cast<HttpRequest*>(request)->headers.add(name, value ? value : "");
    return MHD_YES;
  }

  /// Checks a request before its body is received.
  MHD_Result checkHeaders(MHD_Connection* connection, const HttpRequest& request) const {
    if (accepts_ && !accepts_(request)) return queue(connection, {.status = 401});
    MHD_set_connection_option(connection, MHD_CONNECTION_OPTION_TIMEOUT, kTimeout);
    const std::string_view length = request.headers["Content-Length"];
    size_t size = 0;
    std::from_chars(length.data(), length.data() + length.size(), size);
    return size <= most_ ? MHD_YES : queue(connection, {.status = 413});
  }
  /// Receives a piece of a body. The limit is checked again, because some clients don't announce
  /// the size, and many may send at the same time.
  MHD_Result receive(Exchange& exchange, std::string_view bytes) {
    if (bytes.size() > most_ - received_) return MHD_NO;
    received_ += bytes.size();
    exchange.received += bytes.size();
    exchange.body += bytes;
    return MHD_YES;
  }
  MHD_Result dispatch(MHD_Connection* connection, const Shared& exchange) {
    exchange->stage = Exchange::Stage::dispatched;
    exchange->request.body = std::move(exchange->body);
    {
      Lock lock(mutex_);
      if (isEnding_) return MHD_NO;
      waiting_.insert(exchange);
      MHD_suspend_connection(connection);
      Lock lockOfExchange(exchange->mutex);
      exchange->waiting = connection;
    }
    handler_(std::move(exchange->request),
             [exchange](HttpResponse response) { exchange->resume(std::move(response)); });
    return MHD_YES;
  }
  void release(const Shared& exchange) {
    received_ -= exchange->received;
    Lock lock(mutex_);
    waiting_.erase(exchange);
  }

  const HttpHandler handler_;
  const RequestFilter accepts_;
  const size_t most_;
  size_t received_ = 0;  // bytes of all present bodies; only for the server's thread
  Mutex mutex_;
  bool isEnding_ GUARDED_BY(mutex_) = false;
  std::set<Shared> waiting_ GUARDED_BY(mutex_);
  MHD_Daemon* daemon_;
};

HttpServer::HttpServer(uint16_t port, HttpHandler handler, RequestFilter accepts, size_t most)
    : daemon_(std::make_unique<Daemon>(port, std::move(handler), std::move(accepts), most)),
      port_(daemon_->port()) {}
HttpServer::~HttpServer() = default;

}  // namespace talvo
