#include "runtime/HxZString.h"

#include <cmath>
#include <optional>
#include <vector>

#include "core/Universe.h"
#include "platform/Files.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"
#include "util/LkPrefs.h"

namespace talvo::HxZString {

namespace {

constexpr std::pair<char, std::string_view> kHatSequences[] = {
    {'r', "\r"},     {'n', "\n"},     {'B', "\u2022"},  {'C', "\u00A9"}, {'D', "\u00B0"},
    {'I', "\u2206"}, {'R', "\u00AE"}, {'S', "\u2211"},  {'T', "\u2122"}, {'!', "\u00AC"},
    {'{', "\u2018"}, {'}', "\u2019"}, {'\'', "\u2019"}, {'[', "\u201C"}, {']', "\u201D"},
    {'e', "\u00E9"}, {'E', "\u00EA"}, {'d', "\u0394"},  {'L', "\\"},     {'V', "|"},
    {'#', "\u2318"}, {'`', "`"},      {'^', "^"},       {'.', "\u2026"}};

struct State final : ModuleState {
  std::optional<TranslationMap> translations;
};

std::string quoted(std::string_view text) { return '"' + std::string(text) + '"'; }

template <class... T>
void print(const T&... parts) {
  std::string line;
  ((line += parts), ...);
  Universe::current().process().print(line);
}

struct Parts {
  std::string_view key;
  std::string_view text;
};

Parts parse(std::string_view zstring) {
  for (char character : zstring)
    if (character & 0x80)
      throw Error("HxZString.parseZString: Malformed ZString (contains high ASCII): " +
                  quoted(zstring));
  size_t equals = zstring.find('=');
  if (!zstring.starts_with("$$$") || equals == zstring.npos)
    throw Error("Malformed ZString (missing $$$ prefix): " + quoted(zstring));
  return {zstring.substr(0, equals), zstring.substr(equals + 1)};
}

TranslationMap translationsOfTheApp() {
  bool isMocked = LkPrefs::get("lk_useMockZstrings").isTrue();  // set by developers
  return makeTranslationMap(
      LkPathUtils::getStandardFilePath(isMocked ? "MockZStrings" : "TranslatedStrings"));
}

std::string_view translate(std::string_view zstring) {
  auto [key, text] = parse(zstring);
  auto& translations = Universe::current().state<State>().translations;
  try {
    if (!translations) translations = translationsOfTheApp();
  } catch (const DiskError&) {
    return text;  // whoever reports an error needs a text now, also while the disk fails
  }
  auto found = translations->find(key);
  return found == translations->end() ? text : found->second;
}

unsigned hexDigit(char character) {
  constexpr std::string_view kDigits = "0123456789abcdef";
  size_t value = kDigits.find(character >= 'A' && character <= 'F' ? character + 32 : character);
  if (value != kDigits.npos) return static_cast<unsigned>(value);
  print("HxZString.hexCharToNibble given a non-hex character: ", character);
  return 0;
}

void appendUtf8(std::string& result, unsigned codePoint) {
  if (codePoint > 0 && codePoint < 0x80) {
    result += static_cast<char>(codePoint);
  } else if (codePoint < 0x800) {  // zero too, since hosts end their texts at a zero byte
    result += static_cast<char>(0xC0 | codePoint >> 6);
    result += static_cast<char>(0x80 | (codePoint & 63));
  } else {
    result += static_cast<char>(0xE0 | codePoint >> 12);
    result += static_cast<char>(0x80 | (codePoint >> 6 & 63));
    result += static_cast<char>(0x80 | (codePoint & 63));
  }
}

struct Placeholder {
  std::string sign;  // "^1" or "{name}"
  std::string replacement;
  bool isFound = false;
};

struct Expanded {
  std::string text;
  bool hasGaps = false;  // one of ^0 to ^9 is left
};

bool isNumbered(std::string_view rest) {
  return rest.size() > 1 && rest[0] == '^' && rest[1] >= '0' && rest[1] <= '9';
}

// Both functions look at the beginning of `rest`. If it is a placeholder or a hat sequence, they
// append what it stands for, and return its length. Otherwise they return 0.

size_t fillPlaceholder(std::string& result, std::string_view rest,
                       std::vector<Placeholder>& placeholders) {
  if (rest[0] != '^' && rest[0] != '{') return 0;
  for (Placeholder& placeholder : placeholders) {
    if (!rest.starts_with(placeholder.sign)) continue;
    placeholder.isFound = true;
    result += placeholder.replacement;
    return placeholder.sign.size();
  }
  return 0;
}

size_t expandHat(std::string& result, std::string_view rest, std::string_view text) {
  if (rest[0] != '^' || rest.size() < 2 || isNumbered(rest)) return 0;
  for (auto& [name, character] : kHatSequences) {
    if (name != rest[1]) continue;
    result += character;
    return 2;
  }
  if (rest[1] == 'U' && rest.size() >= 7) {
    unsigned codePoint = 0;
    for (char digit : rest.substr(3, 4)) codePoint = codePoint << 4 | hexDigit(digit);
    appendUtf8(result, codePoint);
    return 7;
  }
  print("HxZString.stringWithReplacedHatSequences: Unrecognized hat sequence: ^", rest[1], " in ",
        quoted(text));
  return 0;
}

/// Expands a text in one pass, so that the contents of replacements aren't expanded.
Expanded expand(std::string_view text, std::vector<Placeholder>& placeholders) {
  Expanded result;
  for (std::string_view rest = text; !rest.empty();) {
    size_t length = fillPlaceholder(result.text, rest, placeholders);
    if (length == 0) length = expandHat(result.text, rest, text);
    if (length == 0) {
      if (isNumbered(rest)) result.hasGaps = true;
      if (rest.starts_with("\\\"")) rest.remove_prefix(1);
      result.text += rest[0];
      length = 1;
    }
    rest.remove_prefix(length);
  }
  return result;
}

/// Converts a replacement to text. `function` and `place` are only used in messages on the console.
std::string textOf(const Value& value, std::string_view text, std::string_view function,
                   std::string_view place) {
  bool isWhole = value.isNumber() && std::trunc(value.number()) == value.number();
  if (!value.isText() && !isWhole && Universe::current().process().debug())
    print("HxZString.", function, " with ", value.isNumber() ? "non-integral number" : "non-string",
          " replacement, using tostring() instead; str=", quoted(text), place,
          ", replacement=", quoted(value.toText()));
  return value.toText();
}

std::string finish(std::string text) { return DEBUG_LOCALIZATION ? text + "_ZZZ" : text; }

}  // namespace

std::string fill(std::string_view zstring, const Table& named, Args replacements) {
  std::string_view text = translate(zstring);
  std::vector<Placeholder> placeholders;
  for (auto [key, value] : named) {
    if (key == 1) continue;
    std::string name = key.toText();
    placeholders.push_back(
        {"{" + name + "}", textOf(value, text, "replacePlaceholder", ", key=" + quoted(name))});
  }
  for (size_t i = 0; i < replacements.size(); i++) {
    std::string number = std::to_string(i + 1);
    std::string place = ", whichHat=" + quoted(number);
    if (replacements[i].isAbsent())
      print("HxZString.replaceHat with nil replacement, using empty string instead; str=",
            quoted(text), place);
    placeholders.push_back(
        {"^" + number,
         replacements[i].isAbsent() ? "" : textOf(replacements[i], text, "replaceHat", place)});
  }

  Expanded result = expand(text, placeholders);
  for (const Placeholder& placeholder : placeholders)
    if (!placeholder.isFound)
      print("HxZString.", placeholder.sign[0] == '^' ? "replaceHat" : "replacePlaceholder",
            ": expected a replacement for ", placeholder.sign, " but had none in ", quoted(text));
  if (result.hasGaps)
    print(
        "HxZString.fromZString: Found substitution points for which replacements were missing in ",
        quoted(text));
  return finish(std::move(result.text));
}

std::string fromNativeCodeZString(std::string_view zstring) {
  std::vector<Placeholder> none;
  return finish(expand(translate(zstring), none).text);
}

TranslationMap makeTranslationMap(const std::string& path, TranslationMap translations) {
  const Outcome file = path.empty() ? Outcome::canceled() : LkFileUtils::readFile(path);
  if (!file.isData()) return translations;
  std::string_view text = file[0].text();
  if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
  while (!text.empty()) {
    std::string_view line = text.substr(0, text.find_first_of("\r\n"));
    text.remove_prefix(std::min(text.size(), line.size() + 1));
    if (line.empty()) continue;
    size_t equals = line.find('=');
    if (line.find("$$$") != 1 || equals == line.npos)
      throw Error("Malformed ZString (missing $$$ prefix): " + quoted(line));
    size_t end = line.rfind('"');
    if (end == line.npos || end < equals)
      throw Error("Malformed ZString (missing trailing quote): " + quoted(line));
    translations.insert_or_assign(std::string(line.substr(1, equals - 1)),
                                  std::string(line.substr(equals + 1, end - equals - 1)));
  }
  return translations;
}

}  // namespace talvo::HxZString
