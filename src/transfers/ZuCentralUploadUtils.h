#pragma once

// What requests that send something to the service have in common.

#include "accounts/ServiceAnswer.h"
#include "net/HxHttpClient.h"

namespace talvo::ZuCentralUploadUtils {

/// Makes an error of an answer with any other status. Its info names what failed under
/// `errorCaptureKey`, and whoever reads the log finds the address and what was sent there.
///
///   co_await filter201("comment", url, body)(answer);
class StatusFilter {
 public:
  StatusFilter(int status, std::string key, std::string url, std::string sent)
      : status_(status), key_(std::move(key)), url_(std::move(url)), sent_(std::move(sent)) {}
  Outcome operator()(const ServiceAnswer& answer) const;

 private:
  int status_;
  std::string key_, url_, sent_;
};
inline StatusFilter filter201(std::string key, std::string url = {}, std::string sent = {}) {
  return {201, std::move(key), std::move(url), std::move(sent)};
}
inline StatusFilter filter202(std::string key, std::string url = {}, std::string sent = {}) {
  return {202, std::move(key), std::move(url), std::move(sent)};
}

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
