#pragma once

// The device's way to send an HTTP request and to get the answer. Code calls net/HxHttpClient.h,
// which also sees to queues, redirects and headers that every request needs.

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
    /// Seconds without a byte in either direction after which the request fails.
    double timeout = 60;
    bool wantDownloadProgress = false;
    /// Bytes that a response may have; a larger one makes the request fail.
    size_t most = SIZE_MAX;
  };

  /// Bytes of the body that have come, if it is known how many there will be.
  struct Progress {
    size_t received;
    size_t total;
  };
  /// For a transport that has no room for a whole body: it wants a piece, and goes on once
  /// `uploadChunk` has brought that.
  struct ChunkRequest {
    uint64_t number;
    uint64_t start;  ///< in the body, from 0
    uint64_t size;
  };
  /// The piece has been sent.
  struct ChunkDone {
    uint64_t number;
  };
  struct Failure {
    enum class Reason : uint8_t {
      timedOut,
      needsAuthentication,  ///< by a proxy; a server's refusal is a response
      canceled,             ///< by the system
      impossible,           ///< there can't be such a request
      unreachable,          ///< there was no connection, so nothing was sent
      other,
    };
    Reason reason = Reason::other;
    std::string message = {};  ///< of the last two: why, for whoever looks into it
  };
  /// A response or a failure is the last event of a request.
  using Event = std::variant<Progress, ChunkRequest, ChunkDone, HttpResponse, Failure>;

  /// Starts a request. Its events come on any thread. They stop, and so does the request, when the
  /// result goes.
  virtual std::shared_ptr<void> getOrPut(HttpRequest request, Options options,
                                         std::function<void(Event)> handler) = 0;

  /// Brings a piece of the body to a request that has asked for it. Most transports never ask.
  virtual void uploadChunk(const std::shared_ptr<void>& /*request*/, uint64_t /*number*/,
                           SharedBytes /*chunk*/) {
    throw Error("This transport takes bodies whole");
  }
};

}  // namespace talvo
