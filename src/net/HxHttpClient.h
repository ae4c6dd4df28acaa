#pragma once

// HTTP requests, from any thread.
//
//   HxHttpClient::getP(url)->mapDataP([](Ref<DataBlob> body, Table info) { ... });
//   HxHttpClient::putP(url, json, {.requestMethod = "POST",
//                                  .requestHeaders = {{"Accept", "application/json"}}});
//
// The promise brings the body and what is known about it: a table of `status_code`, a text such as
// "200", and the response's headers under their usual names ("Content-Type", "ETag"), each a text;
// "Set-Cookie" is a list of texts. So does the error of a refused request (HttpOptions.h). Any
// other error is a message; without a `status_code` it was the way to the server that failed.
//
// Nothing is sent before somebody waits for the promise. Then the request waits for its turn: five
// run at a time in each queue of a thread, though none counts for more than 15 seconds. Closing the
// promise stops the request.

#include "net/HttpOptions.h"
#include "reactive/LkPromises.h"
#include "reactive/LkReactive.h"

namespace talvo {

/// A response: its body, and its info as described above.
using HttpResult = Promise<Ref<DataBlob>, Table>;

/// A result with its progress: bytes that have come, and how many there will be; 0 and 0 as long as
/// that isn't known. It needs the option `wantDownloadProgress`.
struct HttpDownload : HttpResult {
  Behavior<double, double> progressB;
};

namespace HxHttpClient {

/// `high` and `low` are a pair: what is low starts only while nothing high waits or runs.
enum class Queue : uint8_t { oldestFirst, newestFirst, high, low };

HttpDownload getP(std::string_view url, HttpOptions options = {}, Queue queue = Queue::oldestFirst);
/// Any request with a body, or with a method of its own; these have a queue for themselves. The
/// data is absent, a text, a blob, or the path of a file. Raises an Error for anything else.
HttpResult putP(std::string_view url, const Value& data, HttpOptions options = {});

/// Whether the response has this type, whatever parameters follow it.
bool responseMatchesContentType(const Value& info, std::string_view contentType);
bool responseContentTypeIsJson(const Value& info);

}  // namespace HxHttpClient

}  // namespace talvo
