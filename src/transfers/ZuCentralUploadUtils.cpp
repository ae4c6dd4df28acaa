/*
 * Builds the paths, headers and options for uploads, and turns answers with an unexpected status
 * into errors. The builders send nothing themselves. A request made with jsonOptions() gets its
 * HTTP errors as data, so that a filter can compare the status, log the body and then return a
 * marked error.
 */
#include "transfers/ZuCentralUploadUtils.h"

#include "core/LkLogging.h"
#include "util/LkIdGenerator.h"

namespace talvo::ZuCentralUploadUtils {

namespace {

// Draws a new id with each call, so a caller that needs the path again has to keep the result.
Binary binary(const std::string& path, const char* typeHeader, std::string_view type,
              std::string_view contentType) {
  Binary result{path + LkIdGenerator::uuidInLowercaseHex(), {}};
  result.headers.add("Content-Type", std::string(contentType));
  result.headers.add("Accept", "application/json");
  result.headers.add(typeHeader, std::string(type));
  return result;
}

// An answer that isn't data passes through as it is. Only the exact status counts: filter201 turns
// a 200 into an error too.
Outcome filter(int status, const ServiceAnswer& answer, std::string_view key, std::string_view url,
               std::string_view sent) {
  if (!answer.isData() || answer.httpStatus == status) return answer;
  std::string message = "Got status " + answer.reason() +
                        " back from Zu\n\nurl we sent data to was:\n\n" + urlForLog(url) + "\n\n";
  if (!sent.empty()) message += "what we uploaded in body was:\n\n" + std::string(sent) + "\n\n";
  LkLogging::log("ZuCentralUploadTask")
      .error(message + "HTML response body was:\n\n" + answer.message() + "\n\n");
  // The key goes into a copy, which leaves the answer's own info as it was.
  Table marked = answer.info().table().copy();
  marked.set("errorCaptureKey", key);
  return Outcome("error", Values{answer.body(), marked});
}

}  // namespace

Outcome filter201(const ServiceAnswer& answer, std::string_view key, std::string_view url,
                  std::string_view sent) {
  return filter(201, answer, key, url, sent);
}
Outcome filter202(const ServiceAnswer& answer, std::string_view key, std::string_view url) {
  return filter(202, answer, key, url, {});
}

HttpOptions jsonOptions(std::string method) {
  return {.requestMethod = std::move(method),
          .requestHeaders = {{"Content-Type", "application/json"}, {"Accept", "application/json"}},
          .returnHttpErrorsAsData = true};
}

Binary rendition(std::string_view type, std::string_view contentType) {
  return binary("/renditions/", "X-Rendition-Type", type, contentType);
}
Binary proxy(std::string_view size, std::string_view contentType) {
  return binary("/proxies/", "X-Proxy-Type", size, contentType);
}
// The path has no id, so it is the same for each call.
Binary master(std::string_view contentType) {
  return {"/master", {{"Content-Type", std::string(contentType)}, {"Accept", "application/json"}}};
}

}  // namespace talvo::ZuCentralUploadUtils
