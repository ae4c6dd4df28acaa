#pragma once

// Helpers for requests that send something to the service.

#include "accounts/ServiceAnswer.h"
#include "net/HxHttpClient.h"

namespace talvo::ZuCentralUploadUtils {

/// Returns the response, or an error if its status isn't 201. The error's info has `key` under
/// `errorCaptureKey`. The log gets the URL and what was sent there.
///
///   co_await filter201(answer, "comment", url, body);
Outcome filter201(const ServiceAnswer& answer, std::string_view key, std::string_view url,
                  std::string_view sent = {});
Outcome filter202(const ServiceAnswer& answer, std::string_view key, std::string_view url);

/// Returns the options for a request with JSON in both directions. HTTP errors are data.
HttpOptions jsonOptions(std::string method = {});

/// How one binary of an asset is sent: its path below the asset's revision, and the headers.
struct Binary {
  std::string path;
  HttpHeaders headers;
};
// The path of a rendition or a proxy gets a new id with each call.
Binary rendition(std::string_view type, std::string_view contentType = "image/jpeg");
Binary proxy(std::string_view size, std::string_view contentType = "image/dng");
Binary master(std::string_view contentType = "image/jpeg");

}  // namespace talvo::ZuCentralUploadUtils
