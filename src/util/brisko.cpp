/*
 * Turns values into bytes and back. `Writer` appends to one string, going down into tables
 * recursively; `Reader` mirrors it, cutting what it has read from the front of a view until
 * nothing is left. Both choose by the first byte of a value, so a change to one side needs the
 * same change to the other. Damaged input ends in an Error.
 */
#include "util/brisko.h"

#include <cmath>

#include "core/Error.h"
#include "core/Table.h"

namespace talvo::brisko {

namespace {

constexpr char kHeader = 'y';
constexpr char kVersion = 1;
// These limits divide up the first byte: 0 to 100 and 156 to 255 are numbers, 128 to 155 are short
// texts, as 128 + 27 = 155. What remains, 101 to 127, holds the letters used as marks, so a higher
// limit would make bytes ambiguous.
constexpr int kSmall = 100;        // numbers from -100 to 100 are one byte
constexpr size_t kShortText = 27;  // the length of such a text is part of its first byte
constexpr int kShortTexts = 128;   // the first byte of an empty text

class Writer {
 public:
  void writeAll(Args values) {
    bytes_ = {kHeader, kVersion};
    if (values.size() != 1) {
      bytes_ += 'p';
      writeNumber(static_cast<double>(values.size()));
    }
    for (const Value& value : values) write(value, 0);
  }
  std::string take() { return std::move(bytes_); }

 private:
  void write(const Value& value, int depth) {
    switch (value.kind()) {
      case Value::Kind::absent:
        bytes_ += 'z';
        return;
      case Value::Kind::boolean:
        bytes_ += value.boolean() ? 't' : 'f';
        return;
      case Value::Kind::number:
        return writeNumber(value.number());
      case Value::Kind::text:
        return writeText(value.text());
      case Value::Kind::table:
        // The outermost table has depth 0, so 200 nested tables pass. The check also ends the
        // recursion for a table that holds itself.
        if (depth == kDeepest) throw Error("brisko: a table is nested too deep, or holds itself");
        bytes_ += 'k';
        // The pairs go out in the table's own order, so equal bytes for equal tables depend on
        // that order.
        for (auto [key, element] : value.table()) {
          write(key, depth + 1);
          write(element, depth + 1);
        }
        bytes_ += 'x';
        return;
      default:
        throw Error("brisko: can't encode a value of type " + std::string(value.kindName()));
    }
  }

  // The type of the number sets how many bytes follow the mark, so callers must cast to the width
  // that the mark stands for.
  template <class T>
  void put(char mark, T number) {
    bytes_ += mark;
    bytes_.append(reinterpret_cast<const char*>(&number), sizeof number);
  }

  void writeNumber(double number) {
    // The range is tested before the cast below, which would be undefined for a double that
    // doesn't fit. NaN fails the comparisons and infinity the range, so both are written as
    // doubles.
    bool isWhole = number >= INT32_MIN && number <= INT32_MAX && number == std::trunc(number);
    if (!isWhole) return put('n', number);
    auto whole = static_cast<int32_t>(number);
    if (std::abs(number) <= kSmall) {
      // A negative number wraps into the upper bytes: -1 becomes FF, -100 becomes 9C.
      bytes_ += static_cast<char>(whole);
    } else if (whole >= INT16_MIN && whole <= INT16_MAX) {
      put('i', static_cast<int16_t>(whole));
    } else {
      put('l', whole);
    }
  }

  void writeText(std::string_view text) {
    if (text.size() <= kShortText) {
      bytes_ += static_cast<char>(kShortTexts + text.size());
    } else {
      bytes_ += 's';
      // The length takes the shortest form too: 28 is the byte 1C, 101 is 69 65 00.
      writeNumber(static_cast<double>(text.size()));
    }
    bytes_ += text;
  }

  std::string bytes_;
};

class Reader {
 public:
  explicit Reader(std::string_view bytes) : rest_(bytes) {}

  Values readAll() {
    if (!take(kHeader)) throw Error("brisko: this is no brisko value");
    if (!take(kVersion)) throw Error("brisko: unknown version");
    Values values;
    // "p" is looked for just here, so inside a table it is an unknown mark.
    for (size_t count = take('p') ? readSize() : 1; count > 0; count--) values.push(read(0));
    if (!rest_.empty()) throw Error("brisko: something follows the value");
    return values;
  }

 private:
  bool take(char mark) {
    if (!rest_.starts_with(mark)) return false;
    rest_.remove_prefix(1);
    return true;
  }
  std::string_view takeBytes(size_t size) {
    if (size > rest_.size()) throw Error("brisko: the value is cut off");
    std::string_view bytes = rest_.substr(0, size);
    rest_.remove_prefix(size);
    return bytes;
  }
  template <class T>
  double takeNumber() {
    T number;
    // Copied because the bytes can lie at an address that isn't aligned for T.
    std::memcpy(&number, takeBytes(sizeof number).data(), sizeof number);
    return number;
  }

  Value read(int depth) {
    auto mark = static_cast<uint8_t>(takeBytes(1)[0]);
    // Read as signed, 9C is -100 and counts as a number, while 9B is -101 and falls through to the
    // short texts, with length 155 - 128 = 27.
    auto number = static_cast<int8_t>(mark);
    if (std::abs(number) <= kSmall) return number;
    if (mark >= kShortTexts) return takeBytes(mark - kShortTexts);
    switch (mark) {
      case 'z':
        return {};
      case 'f':
      case 't':
        return mark == 't';
      case 'i':
        return takeNumber<int16_t>();
      case 'l':
        return takeNumber<int32_t>();
      case 'n':
        return takeNumber<double>();
      case 's':
        return takeBytes(readSize());
      case 'k':
        return readTable(depth);
      default:
        throw Error("brisko: unknown mark " + std::to_string(mark));
    }
  }

  Table readTable(int depth) {
    if (depth == kDeepest) throw Error("brisko: a table is nested too deep");
    Table table;
    while (!take('x')) {
      // The key is read in a statement of its own, because C++ doesn't fix the order in which
      // arguments are evaluated. An "x" after a key is read as its value and raises an Error.
      Value key = read(depth + 1);
      table.set(std::move(key), read(depth + 1));
    }
    return table;
  }

  /// Reads a length or a count. Raises an Error if it is larger than the number of remaining bytes.
  size_t readSize() {
    // A length must be a number. If it were a text, that would begin with another length, and so
    // on.
    if (rest_.starts_with('s')) throw Error("brisko: a length is no number");
    // With the depth at its limit, a table in place of a length is refused at once. A short text
    // is read, but then isn't a number.
    double size = read(kDeepest).number();
    // Written as a negation so that NaN, for which the comparisons are false, is refused. The
    // remaining bytes are counted after the length itself has been taken.
    if (!(size >= 0 && size <= static_cast<double>(rest_.size()) && size == std::trunc(size)))
      throw Error("brisko: a length is wrong, or the value is cut off");
    return static_cast<size_t>(size);
  }

  std::string_view rest_;
};

}  // namespace

std::string encode(Args values) {
  Writer writer;
  writer.writeAll(values);
  return writer.take();
}

Values decode(std::string_view bytes) { return Reader(bytes).readAll(); }

}  // namespace talvo::brisko
