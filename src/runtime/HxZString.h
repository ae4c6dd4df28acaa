#pragma once

// The texts that the app shows. The code writes each as a ZString, which holds a key and the
// English text: "$$$/Settings/LearnMore=Learn More". What the user sees comes from the app's
// translations file, which each thread reads once, or is the English text where that has none.
//
// A text may hold hat sequences for characters (^n a line feed, ^[ and ^] quotation marks,
// ^U+2014 any code point; the others stand in HxZString.cpp) and placeholders: ^1 to ^9 for the
// replacements in order, {name} for the entries of a table. Replacements come out as they are,
// whatever they hold.
//
//   fromZString("$$$/Album/Count=^1 photos in ^[^2^]", count, title)
//   fromZString(Table{{1, "$$$/Feed/Comment={user} commented"}, {"user", name}})

#include <map>
#include <string>
#include <string_view>

#include "core/Table.h"

namespace talvo::HxZString {

/// When true, every text from here ends in "_ZZZ", so that others stand out.
inline constexpr bool DEBUG_LOCALIZATION = false;

/// What `fromZString` does; the named replacements are the table's entries but the one under 1.
std::string fill(std::string_view zstring, const Table& named, Args replacements);

/// The text to show. Raises an Error for a text that is no ZString.
template <class... T>
std::string fromZString(std::string_view zstring, const T&... replacements) {
  static_assert(sizeof...(T) <= 9);
  return fill(zstring, Table(), Values{Value(replacements)...});
}
/// The same with the ZString under 1 and the named replacements under their names.
template <class... T>
std::string fromZString(const Table& table, const T&... replacements) {
  static_assert(sizeof...(T) <= 9);
  return fill(table[1].text(), table, Values{Value(replacements)...});
}
/// The same without replacements: placeholders stay.
std::string fromNativeCodeZString(std::string_view zstring);

/// From a key, "$$$" included, to the translated text.
using TranslationMap = std::map<std::string, std::string, std::less<>>;
/// Adds the translations of a file, which has lines of the form "key=text", in double quotes.
/// Raises an Error for any other line. A file that can't be opened adds nothing.
TranslationMap makeTranslationMap(const std::string& path, TranslationMap translations = {});

}  // namespace talvo::HxZString
