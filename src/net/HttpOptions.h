#pragma once

// The options of an HTTP request; see HxHttpClient.h.

#include <optional>

#include "core/Call.h"
#include "platform/HttpMessages.h"

namespace talvo {

struct HttpOptions {
  /// "GET", "PUT", "POST", "DELETE" or "HEAD"; by default "GET" for `getP`, "PUT" for `putP`.
  std::string requestMethod = {};
  HttpHeaders requestHeaders = {};
  /// The request fails after so many seconds without a byte in either direction. The default is 60.
  std::optional<double> timeout = {};

  // A response with a status of 400 or more is an error with body and info.
  // `returnHttpErrorsAsData` turns it into data, `returnHttpErrorsAsStatusCode` into an error with
  // the status alone.

  bool returnHttpErrorsAsData = false;
  bool returnHttpErrorsAsStatusCode = false;
  /// Whether the error of a response with status 403 is a single text of status, code and link. For
  /// requests of a signed-in user.
  bool compositeErrorData = false;

  // Where the body comes from.

  enum class DataFormat : uint8_t { data, filePath };
  /// With `filePath`, the data of the request is the path of the file to send.
  DataFormat dataFormat = DataFormat::data;
  /// The part of the data to send: its first byte, counted from 1, and its length.
  std::optional<uint64_t> offset = {};
  std::optional<uint64_t> length = {};

  bool wantDownloadProgress = false;
  /// If false, a redirect is returned like any other response.
  bool followRedirects = true;

  // Conversions, to send the options to another thread.

  static HttpOptions of(const Table& record);
  Table toTable() const;
  operator Value() const { return toTable(); }
  /// Returns the options for logs, without credentials.
  Table toLog() const;
};

template <>
struct Parameter<HttpOptions> : Parameter<Table> {
  static HttpOptions read(const Value& value) { return HttpOptions::of(value.table()); }
};

/// Returns a URL for logs, without the secrets in its query.
std::string urlForLog(std::string_view url);

}  // namespace talvo
