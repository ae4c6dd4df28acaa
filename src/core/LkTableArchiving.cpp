#include "core/LkTableArchiving.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <unordered_set>

#include "core/Contains.h"
#include "core/Error.h"
#include "core/Literals.h"
#include "core/LkLuaUtils.h"

namespace talvo::LkTableArchiving {

namespace {

using namespace std::string_view_literals;

constexpr std::string_view kReserved[] = {
    "and"sv,    "arg"sv,      "break"sv, "do"sv,   "else"sv,  "elseif"sv, "end"sv,  "false"sv,
    "for"sv,    "function"sv, "if"sv,    "in"sv,   "local"sv, "nil"sv,    "not"sv,  "or"sv,
    "repeat"sv, "return"sv,   "self"sv,  "then"sv, "true"sv,  "until"sv,  "while"sv};

/// For each first letter, a bit mask of the lengths of reserved words that begin with it.
constexpr std::array<uint16_t, 256> kReservedLengths = [] {
  std::array<uint16_t, 256> lengths{};
  for (std::string_view word : kReserved)
    lengths[static_cast<unsigned char>(word[0])] |= 1 << word.size();
  return lengths;
}();

bool isReserved(std::string_view name) noexcept {
  // The first two conditions rule out most names quickly.
  return name.size() < 16 &&
         (kReservedLengths[static_cast<unsigned char>(name[0])] >> name.size() & 1) != 0 &&
         contains(kReserved, name);
}

class Writer {
 public:
  /// Returns false if the table can't be written. `take` is of no use then.
  bool write(const Table& table, int depth = 0) {
    if (depth == kDeepest) return false;
    // The keys 1, 2, ... aren't written, up to the first whose value is missing or false.
    Args items = table.items();
    auto positions = std::ranges::find_if_not(items, &Value::isTrue) - items.begin();
    auto isPosition = [&](const Value& key) {
      return key.isNumber() && key.number() >= 1 && key.number() <= positions &&
             key.number() == std::trunc(key.number());
    };

    text_ += "{\n";
    for (auto [key, value] : table) {
      text_.append(depth + 1, '\t');
      if (!isPosition(key)) writeKey(key);
      if (value.isTable()) {
        if (!isFirstOccurrence(value) || !write(value.table(), depth + 1)) return false;
      } else if (value.kind() < Value::Kind::table) {
        Literals::append(text_, value);
      } else {
        return false;
      }
      text_ += ",\n";
    }
    text_.append(depth, '\t') += '}';
    return true;
  }

  std::string take() { return std::move(text_); }

 private:
  void writeKey(const Value& key) {
    if (key.isText() && isStringValidIdentifier(key.text())) {
      text_ += key.text();
    } else {
      text_ += '[';
      Literals::append(text_, key);
      text_ += ']';
    }
    text_ += " = ";
  }

  bool isFirstOccurrence(const Value& table) {
    // A table can only occur twice if it has more than one reference.
    return table.identity()->references() == 1 || seen_.insert(table.identity()).second;
  }

  std::string text_;
  std::unordered_set<const Counted*> seen_;
};

class Reader {
 public:
  enum class Form : bool { archived, handwritten };
  explicit Reader(std::string_view text, Form form = Form::archived)
      : text_(text), rest_(text), isHandwritten_(form == Form::handwritten) {}

  Table readAll() {
    skipBlanks();
    if (!rest_.starts_with('{')) throw Error("\"{\" expected");
    Table table = readValue().table();
    skipBlanks();
    if (!rest_.empty()) throw Error("something follows the table");
    return table;
  }

  Value readValue(int depth = 1) {
    return take('{') ? Value(readTable(depth)) : Literals::read(rest_);
  }

  std::string_view rest() const noexcept { return rest_; }

  size_t line() const {
    return static_cast<size_t>(
               std::ranges::count(text_.substr(0, text_.size() - rest_.size()), '\n')) +
           1;
  }

 private:
  /// Reads the table after its opening brace.
  Table readTable(int depth) {
    if (depth > kDeepest) throw Error("tables are nested too deep");
    Table table;
    double position = 0;
    while (skipBlanks(), !take('}')) {
      Value key = readKey();
      if (key.isAbsent()) key = ++position;
      table.set(std::move(key), readValue(depth + 1));
      skipBlanks();
      if (!isHandwritten_ || !rest_.starts_with('}')) expect(',');
    }
    return table;
  }

  /// Reads the key and the equals sign before a value. Returns an absent value if the entry has no
  /// key.
  Value readKey() {
    if (take('[')) {
      skipBlanks();
      Value key = Literals::read(rest_);
      expect(']');
      expect('=');
      skipBlanks();
      return key;
    }
    std::string_view ahead = rest_;
    std::string_view name = Literals::readName(ahead);
    if (name.empty() || isReserved(name)) return {};
    rest_ = ahead;
    expect('=');
    skipBlanks();
    return name;
  }

  void skipBlanks() noexcept {
    if (isHandwritten_) return skipComments(rest_);
    Literals::skipBlanks(rest_);
  }

  bool take(char c) {
    if (!rest_.starts_with(c)) return false;
    rest_.remove_prefix(1);
    return true;
  }

  void expect(char c) {
    skipBlanks();
    if (!take(c)) throw Error(std::string("\"") + c + "\" expected");
  }

  std::string_view text_;
  std::string_view rest_;
  bool isHandwritten_;
};

}  // namespace

std::string simpleTableToChunkString(const Table& table) {
  Writer writer;
  LkLuaUtils::assertft(writer.write(table), "table not simple");
  return writer.take();
}

std::string textOf(const Value& value) {
  Writer writer;
  return value.isTable() && writer.write(value.table()) ? writer.take() : value.toText();
}

Outcome simpleTableFromChunkString(std::string_view text) {
  Reader reader(text);
  try {
    return Outcome::data(reader.readAll());
  } catch (const Error& error) {
    return Outcome::error("Not an archived table: " + error.message() + " (line " +
                          std::to_string(reader.line()) + ")");
  }
}

Value readHandwritten(std::string_view& text) {
  Reader reader(text, Reader::Form::handwritten);
  try {
    Value value = reader.readValue();
    text = reader.rest();
    return value;
  } catch (const Error&) {
    text = reader.rest();
    throw;
  }
}

void skipComments(std::string_view& text) noexcept {
  while (Literals::skipBlanks(text), text.starts_with("--"))
    text.remove_prefix(std::min(text.find('\n'), text.size()));
}

bool isStringValidIdentifier(std::string_view text) noexcept {
  std::string_view rest = text;
  return !Literals::readName(rest).empty() && rest.empty() && !isReserved(text);
}

}  // namespace talvo::LkTableArchiving
