#pragma once

// The worker thread that sends the HTTP requests of all threads (HxHttpClient.h): it completes
// them, follows redirects, and brings what the transport tells of them into one form.

#include <string>

#include "net/HttpOptions.h"
#include "runtime/workers/Ask.h"

namespace talvo {

class ModuleRegistry;
struct HxPlatformInfo;

namespace HxHttpClientImp {

void addTo(ModuleRegistry& registry);

/// What it can be asked: to send a request, and to tell of its progress and its end.
inline constexpr Ask<Event(std::string_view url, HttpOptions options, Value data)> getOrPut{
    "getOrPut", kSecret};
/// Brings a piece of a body to a transport that has no room for all of it. That asks among what is
/// told of the request: "chunkrequest", the request, and a record of `number`, `start` and `size`.
/// Gives "done" once the piece has been sent.
inline constexpr Ask<std::string(uint64_t request, uint64_t number, Value chunk)> uploadChunk{
    "uploadChunk", kSecret};

/// How the app introduces itself to servers: "Talvo(1.2.0;Maker;Model;iOS;17.1)".
std::string userAgent(const HxPlatformInfo& platform);

}  // namespace HxHttpClientImp

}  // namespace talvo
