#pragma once

// The translated texts of the app. The code writes each text as a ZString, which contains a key and
// the English text, in ASCII: "$$$/Settings/LearnMore=Learn More". The user sees the text that the
// app's translations file has for this key. If it has none, the user sees the English text. Each
// thread reads the file once.
//
// A text may contain hat sequences for special characters: ^n is a line feed, ^[ and ^] are
// quotation marks, and ^U+2014 is any code point. The others are listed in HxZString.cpp. A text
// may also contain placeholders: ^1 to ^9 for the replacements in their order, and {name} for the
// entries of a table. Replacements are inserted unchanged.
//
//   fromZString("$$$/Album/Count=^1 photos in ^[^2^]", count, title)
//   fromZString(Table{{1, "$$$/Feed/Comment={user} commented"}, {"user", name}})

#include <map>
#include <string>
#include <string_view>

#include "core/Table.h"

namespace talvo::HxZString {

/// If true, every text from these functions ends in "_ZZZ", so that texts that bypass them stand
/// out.
inline constexpr bool DEBUG_LOCALIZATION = false;

/// Implements `fromZString`. `named` holds the named replacements; its entry 1 is ignored.
std::string fill(std::string_view zstring, const Table& named, Args replacements);

/// Returns the translated text with its placeholders replaced. Raises an Error if `zstring` isn't a
/// ZString.
template <class... T>
std::string fromZString(std::string_view zstring, const T&... replacements) {
  static_assert(sizeof...(T) <= 9);
  return fill(zstring, Table(), Values{Value(replacements)...});
}
/// Returns the translated text with its named placeholders replaced. The table has the ZString
/// under the key 1, and each replacement under its name.
template <class... T>
std::string fromZString(const Table& table, const T&... replacements) {
  static_assert(sizeof...(T) <= 9);
  return fill(table[1].text(), table, Values{Value(replacements)...});
}
/// Returns the translated text with its placeholders as they are.
std::string fromNativeCodeZString(std::string_view zstring);

/// The translated texts by key. A key includes its "$$$".
using TranslationMap = std::map<std::string, std::string, std::less<>>;
/// Adds the translations of a file, which has lines of the form "key=text", in double quotes.
/// Raises an Error for any other line. A file that can't be opened adds nothing.
TranslationMap makeTranslationMap(const std::string& path, TranslationMap translations = {});

}  // namespace talvo::HxZString
