#pragma once

// The headers of a response, out of the text that a server sends.

#include "platform/HttpMessages.h"

namespace talvo::HxHttpClientHeaderParser {

/// Lines such as "ETag: 7". One that begins with a blank continues the one before; any other that
/// isn't a header, such as the status line, is passed over.
HttpHeaders parseHeaderString(std::string_view text);

}  // namespace talvo::HxHttpClientHeaderParser
