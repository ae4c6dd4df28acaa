#include "util/LkStringUtils.h"

#include <array>
#include <bit>
#include <cstring>

#include "core/Universe.h"
#include "platform/HxLocalizationUtils.h"
#include "util/Icu.h"

namespace talvo::LkStringUtils {

namespace {

/// Compares names in the order of the user's language. Each thread creates the comparison once,
/// which takes some milliseconds.
template <Icu::NameOrder kOrder>
struct Names final : ModuleState {
  explicit Names(Universe& universe)
      : compare(Icu::makeComparison(
            universe.process().platform<HxLocalizationUtils>().getLocaleId(), kOrder)) {}
  const Icu::Comparison compare;
};

constexpr std::string_view kBase64Digits =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

constexpr std::array<int8_t, 256> kBase64Values = [] {
  std::array<int8_t, 256> values;
  values.fill(-1);
  for (size_t i = 0; i < kBase64Digits.size(); i++)
    values[static_cast<uint8_t>(kBase64Digits[i])] = static_cast<int8_t>(i);
  return values;
}();

}  // namespace

std::vector<std::string> split(std::string_view text, std::string_view separator) {
  if (separator.empty()) throw Error("LkStringUtils.split: the separator is empty");
  std::vector<std::string> pieces;
  for (size_t at; (at = text.find(separator)) != text.npos;) {
    pieces.emplace_back(text.substr(0, at));
    text.remove_prefix(at + separator.size());
  }
  pieces.emplace_back(text);
  return pieces;
}

std::string join(const std::vector<std::string>& texts, std::string_view separator) {
  std::string joined;
  for (const std::string& text : texts) {
    if (&text != &texts.front()) joined += separator;
    joined += text;
  }
  return joined;
}

int localizedStandardStringCompare(std::string_view a, std::string_view b) {
  return Universe::current().state<Names<Icu::NameOrder::standard>>().compare(a, b);
}

int localizedStringCompare(std::string_view a, std::string_view b) {
  return Universe::current().state<Names<Icu::NameOrder::plain>>().compare(a, b);
}

std::string lower(std::string_view text) { return Icu::lower(text); }
std::string upper(std::string_view text) { return Icu::upper(text); }
std::string trim(std::string_view text) { return std::string(Icu::trim(text)); }

bool isUtf8(std::string_view bytes) {
  // Check eight bytes at a time, since most text is ASCII.
  for (uint64_t eight; bytes.size() >= sizeof eight;) {
    std::memcpy(&eight, bytes.data(), sizeof eight);
    int ascii = std::countr_zero(eight & 0x8080808080808080) / 8;
    bytes.remove_prefix(static_cast<size_t>(ascii));
    if (ascii < 8 && Icu::takeCharacter(bytes) < 0) return false;
  }
  while (!bytes.empty())
    if (Icu::takeCharacter(bytes) < 0) return false;
  return true;
}

std::string toUtf8(std::string_view bytes) {
  std::string text;
  while (!bytes.empty()) {
    std::string_view rest = bytes;
    bool isCharacter = Icu::takeCharacter(rest) >= 0;
    text += isCharacter ? bytes.substr(0, bytes.size() - rest.size()) : "\uFFFD";
    bytes = rest;
  }
  return text;
}

bool isPrintable(std::string_view text) {
  while (!text.empty()) {
    int32_t character = Icu::takeCharacter(text);
    if (character < 0x20 || (character >= 0x7f && character < 0xa0)) return false;
  }
  return true;
}

std::string encodeBase64(std::string_view bytes) {
  std::string text;
  text.reserve((bytes.size() + 2) / 3 * 4);
  for (size_t i = 0; i < bytes.size(); i += 3) {
    size_t count = std::min<size_t>(3, bytes.size() - i);
    uint32_t group = 0;
    for (size_t k = 0; k < 3; k++)
      group = group << 8 | (k < count ? static_cast<uint8_t>(bytes[i + k]) : 0);
    for (size_t k = 0; k < 4; k++)
      text += k <= count ? kBase64Digits[group >> (18 - 6 * k) & 63] : '=';
  }
  return text;
}

std::optional<std::string> decodeBase64AsString(std::string_view text) {
  std::string bytes;
  bytes.reserve(text.size() / 4 * 3 + 3);
  uint32_t bits = 0;
  unsigned waiting = 0;  // number of bits that belong to the next byte
  size_t digits = 0;
  size_t padding = 0;
  for (char character : text) {
    if (character == ' ' || character == '\t' || character == '\r' || character == '\n') continue;
    if (character == '=') {
      ++padding;
      continue;
    }
    int value = kBase64Values[static_cast<uint8_t>(character)];
    if (value < 0 || padding > 0) return std::nullopt;
    ++digits;
    bits = bits << 6 | static_cast<uint32_t>(value);
    waiting += 6;
    if (waiting < 8) continue;
    waiting -= 8;
    bytes += static_cast<char>(bits >> waiting);
  }
  if (digits % 4 == 1 || (padding > 0 && (digits + padding) % 4 != 0) || padding > 2)
    return std::nullopt;
  return bytes;
}

Ref<DataBlob> decodeBase64(std::string_view text) {
  auto bytes = decodeBase64AsString(text);
  if (!bytes) return nullptr;
  return make<DataBlob>(std::move(*bytes));
}

std::string convertToHex(std::string_view bytes) {
  constexpr std::string_view kDigits = "0123456789abcdef";
  std::string text;
  text.reserve(bytes.size() * 2);
  for (char character : bytes) {
    auto byte = static_cast<uint8_t>(character);
    text += kDigits[byte >> 4];
    text += kDigits[byte & 15];
  }
  return text;
}

void replaceAll(std::string& text, std::string_view old, std::string_view by) {
  for (size_t at = 0; (at = text.find(old, at)) != text.npos; at += by.size())
    text.replace(at, old.size(), by);
}

std::string escapeHtml(const Value& value) {
  std::string escaped;
  for (char character : value.toText()) {
    if (character == '&') {
      escaped += "&amp;";
    } else if (character == '<') {
      escaped += "&lt;";
    } else if (character == '>') {
      escaped += "&gt;";
    } else {
      escaped += character;
    }
  }
  return escaped;
}

std::string escapeHtmlAttribute(const Value& value) {
  std::string escaped = escapeHtml(value);
  replaceAll(escaped, "\"", "&quot;");
  replaceAll(escaped, "'", "&#x27;");
  return escaped;
}

std::string getBaseContentType(std::string_view contentType) {
  return std::string(contentType.substr(0, contentType.find(';')));
}

}  // namespace talvo::LkStringUtils
