#pragma once

// Writes values as JSON. util/Json.h describes how. An empty table is written as an array; to write
// {}, use `Json::emptyObject`.

#include <string>

#include "core/Value.h"

namespace talvo::LkJsonEncoder {

/// Returns JSON text after a first line that prevents a web page from running it as a script.
std::string encodeWebSafeJson(const Value& value);
/// Returns JSON text for the body of a request.
std::string encodeZuUploadJson(const Value& value);
/// Returns JSON text for people to read, indented with tabs.
std::string prettyPrint(const Value& value);

}  // namespace talvo::LkJsonEncoder
