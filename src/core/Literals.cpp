#include "core/Literals.h"

#include <array>
#include <charconv>
#include <cmath>
#include <limits>

#include "core/Error.h"

namespace talvo::Literals {

namespace {

enum : uint8_t { kBlank = 1, kLetter = 2, kDigit = 4, kEscaped = 8 };

constexpr std::array<uint8_t, 256> kClasses = [] {
  std::array<uint8_t, 256> classes{};
  for (unsigned char c : {' ', '\t', '\n', '\r'}) classes[c] |= kBlank;
  for (unsigned char c : {'"', '\\', '\n', '\r', '\0'}) classes[c] |= kEscaped;
  for (int c = '0'; c <= '9'; c++) classes[c] |= kDigit;
  for (int c = 'a'; c <= 'z'; c++) classes[c] |= kLetter;
  for (int c = 'A'; c <= 'Z'; c++) classes[c] |= kLetter;
  classes['_'] |= kLetter;
  return classes;
}();

bool is(char c, uint8_t classes) { return kClasses[static_cast<unsigned char>(c)] & classes; }

/// Returns the first position, from `from` on, whose character isn't in any of the classes.
size_t skip(std::string_view text, size_t from, uint8_t classes) {
  while (from < text.size() && is(text[from], classes)) ++from;
  return from;
}

/// Reads the escape sequence after a backslash. Returns the character it stands for and the number
/// of characters read.
std::pair<char, size_t> readEscape(std::string_view text) {
  if (text.starts_with("\r\n")) return {'\n', 2};
  char c = text.empty() ? '\0' : text[0];
  if (c == '"' || c == '\\' || c == '\n') return {c, 1};
  if (c == 'r') return {'\r', 1};
  if (skip(text.substr(0, 3), 0, kDigit) == 3) {
    int byte = (text[0] - '0') * 100 + (text[1] - '0') * 10 + (text[2] - '0');
    if (byte <= 255) return {static_cast<char>(byte), 3};
  }
  throw Error("a text holds an unknown escape");
}

Value readText(std::string_view& text) {
  std::string unescaped;
  size_t begin = 1;  // start of the part that hasn't been copied yet
  for (size_t i = 1; i < text.size(); i++) {
    if (!is(text[i], kEscaped)) continue;
    if (text[i] == '"') {
      std::string_view last = text.substr(begin, i - begin);
      Value value = begin == 1 ? Value(last) : Value(unescaped.append(last));
      text.remove_prefix(i + 1);
      return value;
    }
    if (text[i] == '\\') {
      auto [byte, length] = readEscape(text.substr(i + 1));
      unescaped.append(text, begin, i - begin) += byte;
      i += length;
      begin = i + 1;
    } else if (text[i] != '\0') {
      break;
    }
  }
  throw Error("a text has no end");
}

/// Returns the value of a number divided by zero, such as "1 / 0".
double overZero(double number) {
  if (number == 0) return std::numeric_limits<double>::quiet_NaN();
  if (std::abs(number) == 1) return number * std::numeric_limits<double>::infinity();
  throw Error("only 1, -1 and 0 can be divided by zero");
}

Value readNumber(std::string_view& text) {
  bool negative = text.starts_with('-');
  size_t end = skip(text, negative, kDigit);
  if (end == negative) throw Error("a value is missing");
  bool tiny = text[negative] == '0';
  if (end + 1 < text.size() && text[end] == '.' && is(text[end + 1], kDigit))
    end = skip(text, end + 1, kDigit);
  if (end < text.size() && (text[end] == 'e' || text[end] == 'E')) {
    size_t digits = end + 1;
    if (digits < text.size() && (text[digits] == '+' || text[digits] == '-')) ++digits;
    if (size_t last = skip(text, digits, kDigit); last > digits) {
      tiny = text[end + 1] == '-';
      end = last;
    }
  }

  double number = 0;
  auto result = std::from_chars(text.data(), text.data() + end, number);
  if (result.ec != std::errc()) {  // too large or too small for a double
    number = tiny ? 0 : std::numeric_limits<double>::infinity();
    if (negative) number = -number;
  }

  std::string_view rest = text.substr(end);
  skipBlanks(rest);
  if (rest.starts_with('/')) {
    rest.remove_prefix(1);
    skipBlanks(rest);
    if (!rest.starts_with('0')) throw Error("a number can be divided by zero only");
    number = overZero(number);
    end = text.size() - rest.size() + 1;
  }
  text.remove_prefix(end);
  return number;
}

}  // namespace

void append(std::string& out, const Value& scalar) {
  if (scalar.isText()) return appendQuoted(out, scalar.text());
  if (scalar.isBoolean()) {
    out += scalar.boolean() ? "true" : "false";
    return;
  }
  double number = scalar.number();
  if (std::isfinite(number)) return appendNumber(out, number);
  out += std::isnan(number) ? "0 / 0" : number > 0 ? "1 / 0" : "-1 / 0";
}

void appendQuoted(std::string& out, std::string_view text) {
  out += '"';
  size_t begin = 0;  // start of the part that hasn't been copied yet
  for (size_t i = 0; i < text.size(); i++) {
    if (!is(text[i], kEscaped)) continue;
    out.append(text, begin, i - begin) += '\\';
    begin = i + 1;
    if (text[i] == '\r') {
      out += 'r';
    } else if (text[i] == '\0') {
      out += "000";
    } else {
      begin = i;  // the character itself is copied after its backslash
    }
  }
  out.append(text, begin) += '"';
}

void appendNumber(std::string& out, double number) {
  constexpr double kFirstWithExponent = 1e14;
  char buffer[32];
  std::to_chars_result end{};
  if (std::abs(number) < kFirstWithExponent && number == std::trunc(number) &&
      !(number == 0 && std::signbit(number))) {
    end = std::to_chars(buffer, std::end(buffer), static_cast<int64_t>(number));  // much faster
  } else if (std::isnan(number)) {
    out += "nan";  // never "-nan"
    return;
  } else {
    end = std::to_chars(buffer, std::end(buffer), number, std::chars_format::general, 14);
  }
  out.append(buffer, end.ptr);
}

Value read(std::string_view& text) {
  if (text.starts_with('"')) return readText(text);
  std::string_view rest = text;
  std::string_view name = readName(rest);
  if (name.empty()) return readNumber(text);
  if (name != "true" && name != "false") throw Error("a value is missing");
  text = rest;
  return name == "true";
}

void skipBlanks(std::string_view& text) noexcept { text.remove_prefix(skip(text, 0, kBlank)); }

std::string_view readName(std::string_view& text) noexcept {
  if (text.empty() || !is(text[0], kLetter)) return {};
  std::string_view name = text.substr(0, skip(text, 1, kLetter | kDigit));
  text.remove_prefix(name.size());
  return name;
}

}  // namespace talvo::Literals
