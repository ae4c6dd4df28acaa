#pragma once

// The headers of a response, out of the text that a server sends.

#include "platform/HttpMessages.h"

namespace talvo::HxHttpClientHeaderParser {

/// Lines such as "ETag: 7". One that begins with a blank continues the one before; any other that
/// isn't a header, such as the status line, is passed over.
HttpHeaders parseHeaderString(std::string_view text);

/// The values of several headers "Set-Cookie", for transports of systems that join them with
/// commas. The comma in a date is no end.
std::vector<std::string> splitCookies(std::string_view joined);

}  // namespace talvo::HxHttpClientHeaderParser
