#pragma once

// Operations on texts that everybody shares. Texts are UTF-8.

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/PlainValues.h"

namespace talvo::LkStringUtils {

/// The pieces between the separators, empty ones too: always one more than there are separators.
std::vector<std::string> split(std::string_view text, std::string_view separator);

/// The two orders of names for the user's language; both compare runs of digits by their value and
/// give -1, 0 or 1. The standard one is for what the user sees sorted (n, N, Ñ, n1, n10), the plain
/// one puts upper case first and Ñ behind every N (N, n, n1, n10, Ñ).
int localizedStandardStringCompare(std::string_view a, std::string_view b);
int localizedStringCompare(std::string_view a, std::string_view b);

/// Both are the same in every language, so that what was stored in lower case is found again.
std::string lower(std::string_view text);
std::string upper(std::string_view text);
/// Without the white space at both ends.
std::string trim(std::string_view text);

/// What comes in by this isn't looked at again.
void replaceAll(std::string& text, std::string_view old, std::string_view by);

/// Whether the bytes are UTF-8.
bool isUtf8(std::string_view bytes);
/// The text, with U+FFFD, which is shown as a question mark, in place of what is no UTF-8. File
/// names and the texts in pictures can hold such bytes.
std::string toUtf8(std::string_view bytes);
/// Whether the text is UTF-8 without control characters, such as line feeds.
bool isPrintable(std::string_view text);

std::string encodeBase64(std::string_view bytes);
/// The decoded bytes; null or nothing for a text that is no Base64. White space and missing padding
/// are accepted.
Ref<DataBlob> decodeBase64(std::string_view text);
std::optional<std::string> decodeBase64AsString(std::string_view text);

/// Two lower-case digits for each byte.
std::string convertToHex(std::string_view bytes);

/// The value's text, fit to stand between HTML tags.
std::string escapeHtml(const Value& value);
/// The same without quotes, fit for attributes too.
std::string escapeHtmlAttribute(const Value& value);
/// A content type without its parameters: "image/jpeg" for "image/jpeg;key=value".
std::string getBaseContentType(std::string_view contentType);

}  // namespace talvo::LkStringUtils
