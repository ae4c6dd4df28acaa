#pragma once

// Converts between JSON text and values, using the library yajl.
//
//   Table album = Json::to_value(R"({"title":"Norway","cover":null})").table();
//   Json::to_string(album);  // {"cover":null,"title":"Norway"}
//
// An object becomes a table with text keys, an array becomes a table with the keys 1 to n, and null
// becomes the value JsonNull, so that it isn't lost. Numbers are written as with "%.14g". An
// infinity is written as 1e+666 or -1e+666, and NaN as -0. The members of an object are written in
// the order in which the table is iterated.
//
// JSON is always UTF-8. Invalid bytes in a text that is written, and incomplete surrogate pairs in
// a text that is read, are replaced by U+FFFD.
//
// For requests to the service and its responses, use LkJsonEncoder and LkJsonDecoder.

#include <functional>
#include <string>
#include <vector>

#include "core/NestingLimit.h"
#include "core/Value.h"

struct yajl_gen_t;

namespace talvo::Json {

/// How deep arrays and objects may be nested, when reading and when writing.
inline constexpr size_t kDeepest = kDeepestNesting;
/// The maximum length of a text that is read, in bytes.
inline constexpr size_t kLongest = 32 << 20;

/// Converts a value to JSON text. Without `indent`, the text is compact. With it, each element gets
/// its own line, which begins with one `indent` for each level.
///
/// A table is written as an array if all its keys are positive whole numbers; missing elements
/// become null. An empty table is written as an array too (see `emptyObject`). Raises an Error for
/// functions, for objects that aren't `Writable`, and for more than a million missing elements.
std::string to_string(const Value& value, const char* indent = nullptr);
/// Converts JSON text to a value. Raises an Error if the text isn't valid JSON in UTF-8, or if it
/// exceeds the limits above. If a name occurs twice in an object, the last value is used.
Value to_value(std::string_view text);

/// A value that is written as {}.
Value emptyObject();

/// Receives the contents of a JSON text in their order.
class Events {
 public:
  virtual void open_array() = 0;
  virtual void open_object() = 0;
  virtual void object_key(std::string_view name) = 0;
  /// Called for each boolean, number, text and null (as JsonNull).
  virtual void value(Value value) = 0;
  /// Called at the end of the innermost array or object.
  virtual void close() = 0;

 protected:
  ~Events() = default;
};

/// Calls the functions of `Events` while reading a text. Raises an Error for the same texts as
/// `to_value`, but only after the calls for everything before the fault.
class Parser {
 public:
  explicit Parser(Events& events) noexcept : events_(events) {}
  void operator()(std::string_view text) const;

 private:
  Events& events_;
};

/// Writes JSON step by step. Inside an object, call `string` with a name before each value.
class Generator {
 public:
  using Printer = std::function<void(std::string_view piece)>;
  /// Passes each piece of text to `printer`. Without a printer, `text` returns everything that was
  /// written.
  explicit Generator(const char* indent = nullptr, Printer printer = {});
  ~Generator();
  Generator(const Generator&) = delete;
  Generator& operator=(const Generator&) = delete;

  void open_array();
  void open_object();
  void close();
  /// Writes any value in the way that `to_string` does.
  void value(const Value& value);
  void number(double number);
  /// Writes a number, rounded towards zero, as a JSON integer.
  void integer(double number);
  void string(std::string_view text);
  void boolean(bool value);
  void null();

  std::string text() const;

 private:
  void open(bool object);
  void table(const Table& table);
  void done(int status);

  Printer printer_;
  yajl_gen_t* generator_;
  std::vector<bool> open_;  // those that aren't closed yet: false for an array, true for an object
};

/// An interface for objects that can be written as JSON.
class Writable {
 public:
  virtual void writeJson(Generator& generator) const = 0;

 protected:
  ~Writable() = default;
};

}  // namespace talvo::Json
