#pragma once

// The response to a request to the cloud service, or to another server:
//
//   const ServiceAnswer answer = co_await settled(user->putP(url, body));
//   if (answer.httpStatus == 201) co_return answer.header("Location");
//   if (answer.isMissing()) ...
//
// A callback of `mapP` may take a ServiceAnswer as well. Without `settled`, an error response ends
// the coroutine, unless the request's options turn it into data.

#include <tuple>

#include "accounts/ServiceError.h"
#include "core/Outcome.h"
#include "core/PlainValues.h"

namespace talvo {

/// The outcome of a request (net/HxHttpClient.h), with functions that interpret it.
struct ServiceAnswer : Outcome {
  ServiceAnswer(Outcome outcome);
  /// Made from a successful response: its body, and its status and headers.
  ServiceAnswer(const std::tuple<Ref<DataBlob>, Table>& data);

  /// The HTTP status, such as 404; 0 if no response has arrived.
  int httpStatus = 0;

  /// The body of the response; the error message if no response has arrived.
  const Value& body() const noexcept { return (*this)[0]; }
  /// A table of the status and all headers; absent if no response has arrived.
  const Value& info() const noexcept { return (*this)[1]; }
  /// Returns a header of the response as a text; absent if there is no such header. The name has to
  /// be written in the usual way, such as "Content-Type".
  Value header(std::string_view name) const;
  /// Why the service refused the request, as the body says.
  ServiceError serviceError() const { return ServiceError(body()); }
  /// Returns the status, or the error message if no response has arrived. For use in messages.
  std::string reason() const { return httpStatus ? std::to_string(httpStatus) : message(); }

  /// Whether the service itself has answered. A proxy may answer any request with any status, but
  /// only the service adds a code of its own.
  bool isFromService() const { return !header("X-Result-Code").isAbsent(); }
  /// Whether the service has accepted and stored what was sent.
  bool isStored() const { return httpStatus == 201 || httpStatus == 204; }
  /// Whether the service has certainly not stored what was sent: no server was reached, or the
  /// request was refused. After other failures the service may have stored it.
  bool isSurelyNotStored() const;
  /// Whether the service says that the thing doesn't exist.
  bool isMissing() const { return httpStatus == 404 && isFromService(); }
  /// Whether a deletion has succeeded. This includes things that didn't exist.
  bool isDeleted() const { return httpStatus == 204 || isMissing(); }
  /// Whether the request is refused however often it is sent. This excludes a service that is busy,
  /// and a user who has to sign in.
  bool isRefusal() const;
  /// Whether sending the same request again is useless until its contents have changed. True for a
  /// refusal (see `isRefusal`) by the service itself, unless the reason is that the user may not
  /// write at the moment. Status 415 always counts, whoever has sent it.
  bool isLastingRefusal() const;
};

}  // namespace talvo
