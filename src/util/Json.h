#pragma once

// JSON text and values, through yajl.
//
//   Table album = Json::to_value(R"({"title":"Norway","cover":null})").table();
//   Json::to_string(album);  // {"cover":null,"title":"Norway"}
//
// An object becomes a table with texts as keys, an array a table with the keys 1 to n, and null the
// value of JsonNull, so that it keeps its place. Numbers are written as with "%.14g"; an infinity
// is 1e+666 or -1e+666, and not-a-number -0. The members of an object are written in a table's
// order.
//
// JSON is always UTF-8: U+FFFD stands for other bytes in a text that is written, and for half a
// surrogate pair in one that is read.
//
// What the service sends and takes goes through LkJsonDecoder and LkJsonEncoder.

#include <functional>
#include <string>
#include <vector>

#include "core/Value.h"

struct yajl_gen_t;

namespace talvo::Json {

/// Arrays and objects may be nested so deep, in texts and in tables; no message carries more.
inline constexpr size_t kDeepest = 100;
/// A text that is read may have so many bytes.
inline constexpr size_t kLongest = 32 << 20;

/// Compact text; with an indent, a line for each element, indented once per level.
///
/// A table whose keys are all whole numbers from 1 on is an array, with null in its gaps. So is an
/// empty table: see `emptyObject`. Raises an Error for functions, and for objects that aren't
/// `Writable`.
std::string to_string(const Value& value, const char* indent = nullptr);
/// Raises an Error for text that isn't JSON in UTF-8, or is past the limits above. Where an object
/// has a name twice, the last one counts.
Value to_value(std::string_view text);

/// What is written as {}.
Value emptyObject();

/// Receives what a text holds, in its order.
class Events {
 public:
  virtual void open_array() = 0;
  virtual void open_object() = 0;
  virtual void object_key(std::string_view name) = 0;
  /// A boolean, a number, a text or JsonNull.
  virtual void value(Value value) = 0;
  /// The end of the innermost array or object.
  virtual void close() = 0;

 protected:
  ~Events() = default;
};

/// Reports a text event by event. Raises an Error as `to_value` does, after the events up to there.
class Parser {
 public:
  explicit Parser(Events& events) noexcept : events_(events) {}
  void operator()(std::string_view text) const;

 private:
  Events& events_;
};

/// Writes JSON piece by piece. Inside an object, names and values take turns, and a name is a
/// `string`.
class Generator {
 public:
  using Printer = std::function<void(std::string_view piece)>;
  /// Hands each piece to the printer; without one, `text` gives what was written.
  explicit Generator(const char* indent = nullptr, Printer printer = {});
  ~Generator();
  Generator(const Generator&) = delete;
  Generator& operator=(const Generator&) = delete;

  void open_array();
  void open_object();
  void close();
  /// Any value, as `to_string` writes it.
  void value(const Value& value);
  void number(double number);
  /// The whole part of the number.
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
  std::vector<bool> open_;  // the arrays (false) and objects (true) that are open
};

/// Mixed into an object's class: the object writes itself.
class Writable {
 public:
  virtual void writeJson(Generator& generator) const = 0;

 protected:
  ~Writable() = default;
};

}  // namespace talvo::Json
