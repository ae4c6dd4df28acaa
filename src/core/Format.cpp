/*
 * Fills a printf-like format by walking it once: formatValues copies plain text, has a Directive
 * parse and cut off what follows a percent sign, and takes the next value. Numbers go through
 * putNumber, which splits them into sign and digits; Directive::put then joins sign and text and
 * pads them. Digits come from std::to_chars, which ignores the locale.
 */
#include "core/Format.h"

#include <charconv>
#include <cmath>

#include "core/Error.h"

namespace talvo {

namespace {

/// One directive of a format, such as "%-8.2f": the flags, width and precision, and the final
/// letter.
struct Directive {
  bool left = false;
  bool blank = false;
  bool zeros = false;
  size_t width = 0;
  int precision = -1;
  char letter = '\0';

  /// Reads the directive at the beginning of `format`, and removes it from there.
  explicit Directive(std::string_view& format) {
    const char* next = format.data();
    const char* end = next + format.size();
    for (; next != end; ++next) {
      if (*next == '-') {
        left = true;
      } else if (*next == ' ') {
        blank = true;
      } else if (*next == '0') {
        zeros = true;
      } else {
        break;
      }
    }
    // The loop above has taken leading zeros as flags, so "%03d" gives zeros and a width of 3.
    // Without digits, from_chars leaves the width at 0.
    next = std::from_chars(next, end, width).ptr;
    if (next != end && *next == '.') {
      precision = 0;
      next = std::from_chars(next + 1, end, precision).ptr;
    }
    constexpr size_t kWidest = 99;
    if (next == end || width > kWidest || precision > static_cast<int>(kWidest))
      throw Error("Ill-formed directive in a format: %" + std::string(format));
    letter = *next++;
    format.remove_prefix(static_cast<size_t>(next - format.data()));
  }

  void put(std::string& out, std::string_view sign, std::string_view text) const {
    size_t length = sign.size() + text.size();
    size_t padding = width > length ? width - length : 0;
    if (!left && !zeros) out.append(padding, ' ');
    out += sign;
    // Zeros go between sign and digits: -7 with "%03d" becomes "-07".
    if (!left && zeros) out.append(padding, '0');
    out += text;
    if (left) out.append(padding, ' ');
  }
};

void putNumber(std::string& out, const Directive& directive, const Value& value) {
  if (!value.isNumber())
    throw Error(std::string("A format's %") + directive.letter + " needs a number, got " +
                std::string(value.kindName()));
  double number = value.number();
  // signbit also finds the sign of -0.0, which a comparison with 0 would miss.
  const char* sign = std::signbit(number) ? "-" : directive.blank ? " " : "";
  number = std::abs(number);
  char buffer[512];  // the largest double has 309 digits before its point
  std::to_chars_result end{};
  std::string zeros;
  if (directive.letter == 'd') {
    // Written as a negation so that NaN is refused too; from 2^63 on the cast would overflow.
    if (!(number < 0x1p63)) throw Error("A format's %d needs a whole number");
    auto whole = static_cast<int64_t>(number);
    // The cast cuts -0.5 to 0, which prints without a minus.
    if (whole == 0 && *sign == '-') sign = "";
    end = std::to_chars(buffer, std::end(buffer), whole);
    auto digits = static_cast<int>(end.ptr - buffer);
    // For 7 with "%.2d" there is one digit, so one zero goes in front.
    if (directive.precision > digits) zeros.assign(directive.precision - digits, '0');
  } else {
    auto form = directive.letter == 'f' ? std::chars_format::fixed : std::chars_format::general;
    int precision = directive.precision < 0 ? 6 : directive.precision;
    end = std::to_chars(buffer, std::end(buffer), number, form, precision);
  }
  directive.put(out, sign, zeros.append(buffer, end.ptr));
}

}  // namespace

std::string formatValues(std::string_view format, Args values) {
  std::string out;
  size_t next = 0;
  while (true) {
    size_t percent = format.find('%');
    out += format.substr(0, percent);
    if (percent == format.npos) return out;
    format.remove_prefix(percent + 1);
    if (format.starts_with('%')) {
      out += '%';
      format.remove_prefix(1);
      continue;
    }
    Directive directive(format);
    // Reading past the last value gives an absent one: %s prints nil for it, %d raises an Error.
    const Value& value = values[next++];
    if (directive.letter == 's') {
      std::string text = value.toText();
      // Without a precision, -1 becomes the largest size_t, and substr keeps the whole text.
      directive.put(out, "",
                    std::string_view(text).substr(0, static_cast<size_t>(directive.precision)));
    } else if (directive.letter == 'd' || directive.letter == 'f' || directive.letter == 'g') {
      putNumber(out, directive, value);
    } else {
      throw Error(std::string("Unknown directive in a format: %") + directive.letter);
    }
  }
}

}  // namespace talvo
