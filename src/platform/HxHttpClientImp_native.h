#pragma once

// The interface for sending HTTP requests on this device. Other code uses net/HxHttpClient.h, which
// also has queues, follows redirects and adds the usual headers.

#include <cstdint>
#include <functional>
#include <memory>
#include <variant>

#include "core/Error.h"
#include "platform/HttpMessages.h"

namespace talvo {

class HxHttpClientImp_native {
 public:
  virtual ~HxHttpClientImp_native() = default;

  struct Options {
    /// The request fails if no byte is sent or received for this many seconds.
    double timeout = 60;
    bool wantDownloadProgress = false;
    /// The maximum size of a response in bytes. The request fails if the response is larger.
    size_t most = SIZE_MAX;
  };

  /// How much of the response's body has been received. Only sent if `wantDownloadProgress` is set
  /// and the total size is known.
  struct Progress {
    size_t received;
    size_t total;
  };
  /// Asks for a piece of the request's body. Only sent by transports that can't take the whole body
  /// at once. The transport continues after `uploadChunk` was called with the piece.
  struct ChunkRequest {
    uint64_t number;
    uint64_t start;  ///< position in the body, from 0
    uint64_t size;
  };
  /// The piece has been sent.
  struct ChunkDone {
    uint64_t number;
  };
  struct Failure {
    enum class Reason : uint8_t {
      timedOut,
      needsAuthentication,  ///< a proxy asks for it; if a server does, that is a response
      canceled,             ///< by the system
      impossible,           ///< the request is invalid
      unreachable,          ///< no connection was made, so nothing was sent
      other,
    };
    Reason reason = Reason::other;
    std::string message = {};  ///< for developers; may be empty
  };
  /// What happens during a request. The last event is a response or a failure.
  using Event = std::variant<Progress, ChunkRequest, ChunkDone, HttpResponse, Failure>;

  /// Starts a request. `handler` is called with its events, on any thread. Destroying the result
  /// cancels the request. Another thread may be calling `handler` at that moment; no other event
  /// follows.
  virtual std::shared_ptr<void> getOrPut(HttpRequest request, Options options,
                                         std::function<void(Event)> handler) = 0;

  /// Passes on a piece of the body, after a ChunkRequest. Most transports never ask for one.
  virtual void uploadChunk(const std::shared_ptr<void>& /*request*/, uint64_t /*number*/,
                           SharedBytes /*chunk*/) {
    throw Error("This transport takes bodies whole");
  }
};

}  // namespace talvo
