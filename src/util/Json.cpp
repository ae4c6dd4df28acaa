/*
 * Converts between JSON text and values by means of yajl. For reading, Parser repairs surrogate
 * escapes and runs yajl, whose callbacks pass on to an Events receiver; to_value uses ValueMaker
 * as the receiver and takes the finished value from it. For writing, Generator::value chooses a
 * method by the kind of value, and table calls it again for the contents. Each piece written goes
 * through done, which checks yajl's status and feeds the printer, if there is one.
 */
#include "util/Json.h"

#include <yajl/yajl_gen.h>
#include <yajl/yajl_parse.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <memory>
#include <optional>

#include "core/Error.h"
#include "core/JsonNull.h"
#include "core/Literals.h"
#include "core/Table.h"
#include "util/LkStringUtils.h"

namespace talvo::Json {

namespace {

std::string_view textOf(const unsigned char* text, size_t size) noexcept {
  return {reinterpret_cast<const char*>(text), size};
}

double toNumber(std::string_view text) {
  // Handle small whole numbers first, since most numbers are.
  bool isNegative = text.front() == '-';
  std::string_view digits = text.substr(isNegative);
  // Up to 15 digits stay below 2^53, so each step is exact in a double: "-12" gives 1, 12, then
  // -12. Negating the double at the end also keeps the sign of "-0". "1.5" and "1e3" contain other
  // characters and go to Literals.
  if (digits.size() <= 15 &&
      std::ranges::all_of(digits, [](char c) { return c >= '0' && c <= '9'; })) {
    double whole = 0;
    for (char digit : digits) whole = whole * 10 + (digit - '0');
    return isNegative ? -whole : whole;
  }
  return Literals::read(text).number();
}

struct Parse {
  explicit Parse(Events& events) noexcept : events(events) {}

  Events& events;
  size_t depth = 0;
  std::exception_ptr raised;

  void open() {
    if (++depth > kDeepest)
      throw Error("JSON text nested deeper than " + std::to_string(kDeepest) + " levels");
  }
};

/// Calls `event` from inside yajl. Exceptions must not pass through yajl, so they are stored and
/// raised later.
template <class F>
int report(void* context, F event) {
  auto& parse = *static_cast<Parse*>(context);
  try {
    event(parse);
    return 1;
  } catch (...) {
    // Returning 0 makes yajl stop at once. Parser then finds raised and throws it again outside
    // yajl.
    parse.raised = std::current_exception();
    return 0;
  }
}

// Takes a function rather than a value, so that an exception while the value is being made is
// caught by report as well.
int reportValue(void* context, auto makeValue) {
  return report(context, [&](Parse& parse) { parse.events.value(makeValue()); });
}

int reportClose(void* context) {
  return report(context, [](Parse& parse) {
    --parse.depth;
    parse.events.close();
  });
}

// Because yajl_number is set, yajl hands over numbers as text and doesn't convert them itself.
// toNumber therefore sees the digits as they were written.
constexpr yajl_callbacks kCallbacks{
    .yajl_null = [](void* parse) { return reportValue(parse, JsonNull::value); },
    .yajl_boolean = [](void* parse,
                       int value) { return reportValue(parse, [&] { return Value(value != 0); }); },
    .yajl_integer = nullptr,
    .yajl_double = nullptr,
    .yajl_number =
        [](void* parse, const char* text, size_t size) {
          return reportValue(parse, [&] { return Value(toNumber({text, size})); });
        },
    .yajl_string =
        [](void* parse, const unsigned char* text, size_t size) {
          return reportValue(parse, [&] { return Value(textOf(text, size)); });
        },
    .yajl_start_map =
        [](void* context) {
          return report(context, [](Parse& parse) {
            parse.open();
            parse.events.open_object();
          });
        },
    .yajl_map_key =
        [](void* context, const unsigned char* text, size_t size) {
          return report(context,
                        [&](Parse& parse) { parse.events.object_key(textOf(text, size)); });
        },
    .yajl_end_map = reportClose,
    .yajl_start_array =
        [](void* context) {
          return report(context, [](Parse& parse) {
            parse.open();
            parse.events.open_array();
          });
        },
    .yajl_end_array = reportClose,
};

/// Returns the UTF-16 code of an escape such as \u00e9 at this position; std::nullopt if there is
/// none.
std::optional<unsigned> escapedAt(std::string_view text, size_t position) {
  if (text.size() < position + 6 || text.substr(position, 2) != "\\u") return std::nullopt;
  const char* digits = text.data() + position + 2;
  unsigned character = 0;
  auto [end, error] = std::from_chars(digits, digits + 4, character, 16);
  return end == digits + 4 ? std::optional(character) : std::nullopt;
}

/// Replaces incomplete surrogate pairs, which yajl would convert to invalid UTF-8. If there are
/// any, the result is stored in `mended`.
std::string_view mendPairs(std::string_view text, std::string& mended) {
  // As long as the escape it replaces, 6 bytes, so the text can be changed in place without moving
  // the rest.
  constexpr std::string_view kUnknown = "\\ufffd";
  for (size_t at = 0; (at = text.find('\\', at)) != text.npos;) {
    std::optional<unsigned> character = escapedAt(text, at);
    bool isHalf = character && *character >> 11 == 0xd800 >> 11;
    if (!isHalf) {
      at += 2;
      continue;
    }
    std::optional<unsigned> next = escapedAt(text, at + kUnknown.size());
    bool isPair = *character < 0xdc00 && next && *next >> 10 == 0xdc00 >> 10;
    if (!isPair) {
      // The text is copied only at the first replacement. From then on text is a view of mended,
      // which must therefore outlive it.
      if (mended.empty()) text = mended = text;
      std::ranges::copy(kUnknown, mended.begin() + static_cast<std::ptrdiff_t>(at));
    }
    at += kUnknown.size() * (isPair ? 2 : 1);
  }
  return text;
}

/// Builds a value from the events. The values of all open tables are on one stack, so that each
/// table can be created in one step.
class ValueMaker final : public Events {
 public:
  void open_array() override { open_.push_back({values_.size(), false}); }
  void open_object() override { open_.push_back({values_.size(), true}); }
  void object_key(std::string_view name) override { values_.emplace_back(name); }
  void value(Value value) override { values_.push_back(std::move(value)); }
  void close() override {
    // For {"a":[1,2]} the stack holds "a", 1, 2 when the array closes. The array began at 1, so 1
    // and 2 become a list and the stack is "a", list. The object began at 0 and takes both as name
    // and value, which leaves a single table.
    auto [first, isObject] = open_.back();
    open_.pop_back();
    auto values = std::span(values_).subspan(first);
    Table table = isObject ? Table::takeRecord(values) : Table::takeList(values);
    values_.resize(first);
    values_.emplace_back(std::move(table));
  }
  // Call this only after a successful parse, when the stack holds exactly the outermost value.
  Value take() { return std::move(values_.front()); }

 private:
  struct Open {
    size_t first;
    bool isObject;
  };
  std::vector<Value> values_;
  std::vector<Open> open_;
};

// An empty table is written as [], because nothing tells whether it was meant as an object. This
// object stands for {} and reaches the generator through Writable.
class EmptyObject final : public Object, public Writable {
 public:
  std::string_view className() const noexcept override { return "JsonEmptyObject"; }
  void writeJson(Generator& generator) const override {
    generator.open_object();
    generator.close();
  }
};

/// Returns the length of the array as which a table is written; std::nullopt if it is written as an
/// object.
std::optional<size_t> lengthOfArray(const Table& table) {
  // Here the entries are exactly those of the list, so the keys needn't be examined. An empty
  // table ends here too, with length 0.
  if (table.length() == table.count()) return table.length();
  double last = 0;
  for (auto [key, value] : table) {
    if (!key.isNumber() || key.number() < 1 || key.number() != std::floor(key.number()))
      return std::nullopt;
    // The key visited last decides the length, so this relies on numeric keys being visited in
    // ascending order. Keys 1, 2 and 4 give 4.
    last = key.number();
  }
  constexpr double kMostGaps = 1e6;
  // Each gap is written as null, so a table with just the keys 1 and 3000000 would produce almost
  // three million of them. It raises an Error instead.
  if (last - static_cast<double>(table.count()) > kMostGaps)
    throw Error("JSON can't hold a list with so many gaps");
  return last;
}

std::string numberText(double number) {
  // JSON has no notation for these, and yajl's own function for doubles refuses them. 1e+666 lies
  // beyond the range of a double, so readers that round to doubles get infinity back.
  if (std::isnan(number)) return "-0";
  if (std::isinf(number)) return number > 0 ? "1e+666" : "-1e+666";
  std::string text;
  Literals::appendNumber(text, number);
  return text;
}

}  // namespace

Generator::Generator(const char* indent, Printer printer)
    : printer_(std::move(printer)), generator_(yajl_gen_alloc(nullptr)) {
  if (!generator_) throw std::bad_alloc();
  // Without an indent the text has no line breaks or extra spaces. yajl keeps the pointer to the
  // indent, so the string must live as long as the generator.
  if (!indent) return;
  yajl_gen_config(generator_, yajl_gen_beautify, 1);
  yajl_gen_config(generator_, yajl_gen_indent_string, indent);
}

Generator::~Generator() { yajl_gen_free(generator_); }

std::string Generator::text() const {
  const unsigned char* text;
  size_t size;
  yajl_gen_get_buf(generator_, &text, &size);
  // Bytes outside ASCII were copied unchanged from texts.
  std::string_view bytes = textOf(text, size);
  return LkStringUtils::isUtf8(bytes) ? std::string(bytes) : LkStringUtils::toUtf8(bytes);
}

void Generator::done(int status) {
  switch (status) {
    case yajl_gen_status_ok:
      break;
    case yajl_gen_keys_must_be_strings:
      throw Error("The name of a JSON member is a string");
    case yajl_gen_generation_complete:
      throw Error("The JSON text is complete already");
    default:
      throw Error("yajl_gen failed with status " + std::to_string(status));
  }
  if (!printer_) return;
  printer_(text());
  // Clearing empties the buffer but keeps yajl's position in the structure, so commas and
  // indentation continue correctly. With a printer, text() therefore holds nothing between calls.
  yajl_gen_clear(generator_);
}

void Generator::open(bool object) {
  // A table that contains itself would never end; this limit is what stops it.
  if (open_.size() == kDeepest)
    throw Error("JSON can't hold recursive tables, or nested tables deeper than " +
                std::to_string(kDeepest) + " levels");
  done(object ? yajl_gen_map_open(generator_) : yajl_gen_array_open(generator_));
  // Recorded only after done has succeeded, so a refused opening leaves open_ unchanged. close
  // uses the record to write the matching bracket.
  open_.push_back(object);
}

void Generator::open_array() { open(false); }
void Generator::open_object() { open(true); }

void Generator::close() {
  if (open_.empty()) throw Error("No JSON array or object is open");
  done(open_.back() ? yajl_gen_map_close(generator_) : yajl_gen_array_close(generator_));
  open_.pop_back();
}

void Generator::null() { done(yajl_gen_null(generator_)); }

void Generator::boolean(bool value) { done(yajl_gen_bool(generator_, value)); }

void Generator::string(std::string_view text) {
  auto* bytes = reinterpret_cast<const unsigned char*>(text.data());
  done(yajl_gen_string(generator_, bytes, text.size()));
}

void Generator::number(double number) {
  std::string text = numberText(number);
  done(yajl_gen_number(generator_, text.data(), text.size()));
}

void Generator::integer(double number) { this->number(std::trunc(number)); }

void Generator::value(const Value& value) {
  switch (value.kind()) {
    case Value::Kind::absent:
      return null();
    case Value::Kind::boolean:
      return boolean(value.boolean());
    case Value::Kind::number:
      return number(value.number());
    case Value::Kind::text:
      return string(value.text());
    case Value::Kind::table:
      return table(value.table());
    default:
      break;
  }
  if (JsonNull::isNull(value)) return null();
  if (auto* writable = value.as<Writable>()) return writable->writeJson(*this);
  throw Error("JSON can't hold a value of type " + std::string(value.kindName()));
}

void Generator::table(const Table& table) {
  if (auto length = lengthOfArray(table)) {
    open_array();
    // The list part comes first. The loop after it goes on to the last key and writes null where
    // there is no entry: with a list part of 2 and a last key of 4, it writes null for 3 and then
    // entry 4.
    for (const Value& value : table.items()) this->value(value);
    for (size_t i = table.length() + 1; i <= *length; i++) value(table[i]);
  } else {
    open_object();
    for (auto [key, value] : table) {
      // yajl accepts only strings as names, so a numeric key is written with the digits it would
      // have as a value.
      string(key.isText() ? key.text() : key.isNumber() ? numberText(key.number()) : key.toText());
      this->value(value);
    }
  }
  close();
}

void Parser::operator()(std::string_view text) const {
  // Checked before yajl starts, so the receiver hears nothing of a text that is too long. With
  // other errors it may have received events already, and must discard what it has built from
  // them.
  if (text.size() > kLongest)
    throw Error("JSON text longer than " + std::to_string(kLongest) + " bytes");
  Parse parse(events_);
  std::unique_ptr<yajl_handle_t, decltype(&yajl_free)> handle(
      yajl_alloc(&kCallbacks, nullptr, &parse), yajl_free);
  if (!handle) throw std::bad_alloc();
  std::string mended;
  text = mendPairs(text, mended);
  auto* bytes = reinterpret_cast<const unsigned char*>(text.data());
  yajl_status status = yajl_parse(handle.get(), bytes, text.size());
  // yajl can't tell that a number such as 42 is complete until the text ends, so this call may
  // still report a value. It also fails if the text stops too early.
  if (status == yajl_status_ok) status = yajl_complete_parse(handle.get());
  if (status == yajl_status_ok) return;
  // An exception from a callback comes first, since yajl would only say that the parse was
  // cancelled.
  if (parse.raised) std::rethrow_exception(parse.raised);
  // Ask for the short message. The long one quotes the text, which may contain a secret.
  unsigned char* message = yajl_get_error(handle.get(), 0, bytes, text.size());
  std::string reason(reinterpret_cast<char*>(message));
  yajl_free_error(handle.get(), message);
  while (reason.ends_with('\n')) reason.pop_back();
  throw Error("JSON " + reason);
}

Value to_value(std::string_view text) {
  ValueMaker maker;
  Parser parser(maker);
  parser(text);
  return maker.take();
}

std::string to_string(const Value& value, const char* indent) {
  Generator generator(indent);
  generator.value(value);
  return generator.text();
}

Value emptyObject() { return make<EmptyObject>(); }

}  // namespace talvo::Json
