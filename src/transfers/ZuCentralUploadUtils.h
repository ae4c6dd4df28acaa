#pragma once

// What requests that send something to the service have in common.

#include "accounts/ServiceAnswer.h"
#include "net/HxHttpClient.h"

namespace talvo::ZuCentralUploadUtils {

/// Makes an error of an answer with any other status. Its info names what failed under
/// `errorCaptureKey`, and whoever reads the log finds the address and what was sent there.
///
///   co_await filter201(answer, "comment", url, body);
Outcome filter201(const ServiceAnswer& answer, std::string_view key, std::string_view url,
                  std::string_view sent = {});
Outcome filter202(const ServiceAnswer& answer, std::string_view key, std::string_view url);

/// For a body and an answer in JSON, with HTTP errors as data.
HttpOptions jsonOptions(std::string method = {});

/// One binary of an asset on its way: where below the asset's revision it goes, and how.
struct Binary {
  std::string path;
  HttpHeaders headers;
};
// A rendition or proxy gets an id of its own with each request.
Binary rendition(std::string_view type, std::string_view contentType = "image/jpeg");
Binary proxy(std::string_view size, std::string_view contentType = "image/dng");
Binary master(std::string_view contentType = "image/jpeg");

}  // namespace talvo::ZuCentralUploadUtils
