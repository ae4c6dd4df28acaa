#pragma once

// What came back for a request to the cloud service, or to another server:
//
//   const ServiceAnswer answer = co_await settled(user->putP(url, body));
//   if (answer.httpStatus == 201) co_return answer.header("Location");
//   if (answer.isMissing()) ...
//
// A callback of `mapP` may take one as well. Without `settled`, refusals end the function, unless
// the request's options make them data.

#include <tuple>

#include "accounts/ServiceError.h"
#include "core/Outcome.h"
#include "core/PlainValues.h"

namespace talvo {

/// Any outcome of a request (net/HxHttpClient.h), and what it says.
struct ServiceAnswer : Outcome {
  ServiceAnswer(Outcome outcome);
  /// Of data: the body and its info.
  ServiceAnswer(const std::tuple<Ref<DataBlob>, Table>& data);

  /// Such as 404; 0 when no answer came.
  int httpStatus = 0;

  /// The body; what went wrong if no answer came.
  const Value& body() const noexcept { return (*this)[0]; }
  /// A table of the status and all headers; absent if no answer came.
  const Value& info() const noexcept { return (*this)[1]; }
  /// Absent if it has none, else a text.
  Value header(std::string_view name) const;
  /// Why the service refused the request, as the body says.
  ServiceError serviceError() const { return ServiceError(body()); }
  /// For messages: the status, or what went wrong on the way.
  std::string reason() const { return httpStatus ? std::to_string(httpStatus) : message(); }

  /// Whether the service itself has answered. A proxy on the way may give any status to anything;
  /// only the service gives its own code with it.
  bool isFromService() const { return !header("X-Result-Code").isAbsent(); }
  /// The service has taken what was sent.
  bool isTaken() const { return httpStatus == 201 || httpStatus == 204; }
  /// The service surely hasn't taken it: nobody was reached, or whoever was has refused it. After
  /// other failures it may have.
  bool isSurelyNotTaken() const;
  /// The service has no such thing.
  bool isMissing() const { return httpStatus == 404 && isFromService(); }
  /// For a deletion: what wasn't there is deleted, too.
  bool isDeleted() const { return httpStatus == 204 || isMissing(); }
  /// The service won't take it however often it is sent. (It may be busy, or want the user to sign
  /// in.)
  bool isRefusal() const;
  /// A refusal of something that isn't tried again until somebody changes it. So the service itself
  /// has to say it; and it mustn't be that the user may not write just now.
  bool isLastingRefusal() const;
};

}  // namespace talvo
