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
  /// If true, a response with status 403 and an error code gives an error with the text
  /// "STATUS,CODE,LINK", such as "403,4999,https://...". Only for requests of a signed-in user;
  /// HxHttpClient ignores it.
  bool compositeErrorData = false;

  // Where the body comes from.

  enum class DataFormat : uint8_t { data, filePath };
  /// With `filePath`, the data of the request is the path of the file to send.
  DataFormat dataFormat = DataFormat::data;
  /// The first byte of the data to send, counted from 1. By default 1.
  std::optional<uint64_t> offset = {};
  /// The number of bytes to send. By default all from `offset` on.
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

/// Returns a URL for logs: secrets in its query, such as `access_token`, are masked.
std::string urlForLog(std::string_view url);

}  // namespace talvo
