#pragma once

// HTTP requests, from any thread.
//
//   HxHttpClient::getP(url)->mapDataP([](Ref<DataBlob> body, Table info) { ... });
//   HxHttpClient::putP(url, json, {.requestMethod = "POST",
//                                  .requestHeaders = {{"Accept", "application/json"}}});
//
// The promise resolves with the response's body and info. The info is a table with `status_code`, a
// text such as "200", and the headers under their usual names ("Content-Type", "ETag"). Each header
// is a text, except "Set-Cookie", which is a list of texts. A response that is an error
// (HttpOptions.h) has the same values. Any other error has a message but no `status_code`, because
// no complete response has arrived.
//
// A request is queued when somebody waits for its promise, not before. Each thread has several
// queues, and each queue runs five requests at a time; a request that has run for 15 seconds
// doesn't count any more. Closing the promise cancels the request.

#include "net/HttpOptions.h"
#include "reactive/LkPromises.h"
#include "reactive/LkReactive.h"

namespace talvo {

/// A response: its body, and the info with its status and headers.
using HttpResult = Promise<Ref<DataBlob>, Table>;

/// A response with its progress: how many bytes have arrived, and how many there are in all. Both
/// are 0 as long as that isn't known. Needs the option `wantDownloadProgress`.
struct HttpDownload : HttpResult {
  Behavior<double, double> progressB;
};

namespace HxHttpClient {

/// The queues for `getP`. A request in `low` starts only while none in `high` waits or runs.
enum class Queue : uint8_t { oldestFirst, newestFirst, high, low };

/// Sends a request without a body.
HttpDownload getP(std::string_view url, HttpOptions options = {}, Queue queue = Queue::oldestFirst);
/// Sends a request with a body, or with another method than GET. These requests have a queue of
/// their own. The data is absent, a text or a blob; with `DataFormat::filePath`, it is the path of
/// a file. Raises an Error for anything else.
HttpResult putP(std::string_view url, const Value& data, HttpOptions options = {});

/// Returns whether the response has this content type. Parameters of the type are ignored.
bool responseMatchesContentType(const Value& info, std::string_view contentType);
bool responseContentTypeIsJson(const Value& info);

}  // namespace HxHttpClient

}  // namespace talvo
