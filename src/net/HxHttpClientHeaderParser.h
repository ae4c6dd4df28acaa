#pragma once

// Parses the headers of a response from the text that a server sends.

#include "platform/HttpMessages.h"

namespace talvo::HxHttpClientHeaderParser {

/// Parses lines such as "ETag: 7". A line that begins with a blank continues the header before it.
/// Lines that aren't headers, such as the status line, are ignored.
HttpHeaders parseHeaderString(std::string_view text);

/// Splits cookies that are joined with commas. The comma in a date doesn't separate two cookies.
std::vector<std::string> splitCookies(std::string_view joined);

}  // namespace talvo::HxHttpClientHeaderParser
