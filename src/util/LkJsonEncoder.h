#pragma once

// JSON for others to read. See util/Json.h for how values are written; what has to be {} even when
// it is empty is `Json::emptyObject`.

#include <string>

#include "core/Value.h"

namespace talvo::LkJsonEncoder {

/// With a first line that keeps a web page from running the text as a script.
std::string encodeWebSafeJson(const Value& value);
/// For the bodies of requests.
std::string encodeZuUploadJson(const Value& value);
/// For people: indented with tabs.
std::string prettyPrint(const Value& value);

}  // namespace talvo::LkJsonEncoder
