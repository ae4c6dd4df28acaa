#pragma once

// The worker thread that sends the HTTP requests of all threads (HxHttpClient.h). It completes the
// requests, follows redirects, and converts the events of the transport to one form.

#include <string>

#include "net/HttpOptions.h"
#include "runtime/workers/Ask.h"

namespace talvo {

class ModuleRegistry;
struct HxPlatformInfo;

namespace HxHttpClientImp {

void addTo(ModuleRegistry& registry);

/// Sends a request. The event sends "progress" with the numbers of received and total bytes, and at
/// the end "result" with the status and values of an outcome.
inline constexpr Ask<Event(std::string_view url, HttpOptions options, Value data)> getOrPut{
    "getOrPut", kSecret};
/// Sends one part of a body, for a transport that has no room for the whole body. The transport
/// asks for it by a message among the events of `getOrPut`: "chunkrequest", the request, and a
/// table of `number`, `start` and `size`. Returns "done" once the part has been sent.
inline constexpr Ask<std::string(uint64_t request, uint64_t number, Value chunk)> uploadChunk{
    "uploadChunk", kSecret};

/// Returns the app's "User-Agent" header: "Talvo(1.2.0;Maker;Model;iOS;17.1)".
std::string userAgent(const HxPlatformInfo& platform);

}  // namespace HxHttpClientImp

}  // namespace talvo
