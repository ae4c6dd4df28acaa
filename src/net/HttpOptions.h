#pragma once

// How an HTTP request is sent, beside its address and its body: see HxHttpClient.h.

#include <optional>

#include "core/Call.h"
#include "platform/HttpMessages.h"

namespace talvo {

struct HttpOptions {
  /// "GET", "PUT", "POST", "DELETE" or "HEAD"; by default "GET" for `getP`, "PUT" for `putP`.
  std::string requestMethod = {};
  HttpHeaders requestHeaders = {};
  /// Seconds without a byte in either direction after which the request fails: 60 by default.
  std::optional<double> timeout = {};

  // A status of 400 or more is an error with body and info, unless one of these makes it data, or
  // an error with the status alone.

  bool returnHttpErrorsAsData = false;
  bool returnHttpErrorsAsStatusCode = false;
  /// For requests of a signed-in user: 403 gives one text of status, code and link.
  bool compositeErrorData = false;

  // Where the body is.

  enum class DataFormat : uint8_t { data, filePath };
  /// `filePath`: what is given as the body is the path of a file that holds it.
  DataFormat dataFormat = DataFormat::data;
  /// The first byte of it, from 1, and how many.
  std::optional<uint64_t> offset = {};
  std::optional<uint64_t> length = {};

  bool wantDownloadProgress = false;
  /// When false, a redirect is an answer like any other.
  bool followRedirects = true;

  // On the way to another thread.

  static HttpOptions of(const Table& record);
  Table toTable() const;
  operator Value() const { return toTable(); }
  /// The same for logs, without credentials.
  Table toLog() const;
};

template <>
struct Parameter<HttpOptions> : Parameter<Table> {
  static HttpOptions read(const Value& value) { return HttpOptions::of(value.table()); }
};

/// An address for logs: without secrets in its query.
std::string urlForLog(std::string_view url);

}  // namespace talvo
