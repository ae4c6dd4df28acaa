#pragma once

// General functions for text. All text is UTF-8.

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/PlainValues.h"

namespace talvo::LkStringUtils {

/// Splits a text at each separator. The result may contain empty texts, and always has one element
/// more than there are separators. Raises an Error if the separator is empty.
std::vector<std::string> split(std::string_view text, std::string_view separator);
/// Returns the texts in one, with the separator between them.
std::string join(const std::vector<std::string>& texts, std::string_view separator);

/// Compares two names in the order of the user's language, for lists that the user sees: n, N, Ñ,
/// n1, n10. Numbers inside names are compared by their value. Returns -1, 0 or 1.
int localizedStandardStringCompare(std::string_view a, std::string_view b);
/// Compares two names in the order of the user's language. Unlike in
/// `localizedStandardStringCompare`, upper case comes first, and Ñ after all N: N, n, n1, n10, Ñ.
/// Returns -1, 0 or 1.
int localizedStringCompare(std::string_view a, std::string_view b);

/// Returns the text in lower case. The result doesn't depend on the user's language, so that stored
/// text can be found again.
std::string lower(std::string_view text);
/// Returns the text in upper case. The result doesn't depend on the user's language.
std::string upper(std::string_view text);
/// Returns the text without white space at both ends.
std::string trim(std::string_view text);

/// Replaces every `old`, which must not be empty, in the text by `by`. Text that was inserted isn't
/// searched again.
void replaceAll(std::string& text, std::string_view old, std::string_view by);

/// Returns whether a character is an ASCII letter or digit, or "_".
constexpr bool isWordCharacter(char c) noexcept {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_';
}
/// Returns whether the bytes are valid UTF-8.
bool isUtf8(std::string_view bytes);
/// Returns the text with each invalid sequence of bytes replaced by U+FFFD, which is shown as a
/// question mark. File names and the texts in pictures can contain invalid bytes.
std::string toUtf8(std::string_view bytes);
/// Returns whether the text is valid UTF-8 without control characters, such as line feeds.
bool isPrintable(std::string_view text);

std::string encodeBase64(std::string_view bytes);
/// Returns the decoded bytes as a blob; null if the text isn't valid Base64. White space and
/// missing padding are accepted.
Ref<DataBlob> decodeBase64(std::string_view text);
/// Returns the decoded bytes as a string; std::nullopt if the text isn't valid Base64.
std::optional<std::string> decodeBase64AsString(std::string_view text);

/// Returns the bytes in hexadecimal, with lower-case digits.
std::string convertToHex(std::string_view bytes);

/// Returns the value as text that can be inserted between HTML tags.
std::string escapeHtml(const Value& value);
/// Returns the value as text that can be used in an attribute of an HTML tag: quotes are escaped
/// too.
std::string escapeHtmlAttribute(const Value& value);
/// Returns a content type without its parameters: "image/jpeg" for "image/jpeg;key=value".
std::string getBaseContentType(std::string_view contentType);

}  // namespace talvo::LkStringUtils
