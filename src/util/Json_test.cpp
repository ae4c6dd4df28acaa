/*
 * Tests reading and writing JSON through the public functions and classes, comparing exact texts,
 * values and error messages. Most tests run a table of cases through `to_value`, `to_string` or
 * both. The last two use the streaming side: a recorder that receives a parser's calls, and a
 * generator that is driven step by step.
 */
#include "util/Json.h"

#include <cmath>

#include "core/Call.h"
#include "testing/ErrorOf.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

struct JsonTest : sim::Simulated {};

// Each text already has the exact form that the writer uses, so reading and writing must cancel
// out. With "%.14g", the 14 digits of -12345678901234 still fit, while 10 to the power of 15 needs
// the form 1e+15.
TEST_F(JsonTest, TextOfItsOwnFormComesBackUnchanged) {
  for (const char* text :
       {R"(["float",1.5,"integer",5,"true",true,"false",false,"null",null,"string","hello",)"
        R"("array",[1,2],"object",{"key":"value"}])",
        "[1e+666,-1e+666,-0]", "10.3", "-12345678901234", "1e+15", "0.33333333333333",
        R"({"a":null,"b":[[]],"ß":"\"\\/\n\u0001 é 😀"})", "\"\"", "null", "true"})
    EXPECT_EQ(Json::to_string(Json::to_value(text)), text);
}

TEST_F(JsonTest, ReadsWhatOthersWrite) {
  // The raw string keeps the backslashes, so the parser decodes the escapes, not the compiler.
  Table table = Json::to_value(R"( { "2" : "two", "x" : 1, "s" : "\u0000\/\ud83d\ude00",
      "x" : 12345678901234567890, "tiny" : [ 1E-999, -0.5e1, 1e308, 9007199254740993 ] } )")
                    .table();
  EXPECT_EQ(table["2"], Value("two"));
  // The name "2" stays a text, so looking up the number 2 finds nothing.
  EXPECT_TRUE(table[2].isAbsent());
  EXPECT_EQ(table["x"], Value(12345678901234567890.0)) << "the last one counts";
  // The length is explicit because the text begins with a zero byte: 1 byte for it, 1 for the
  // slash and 4 for the emoji make 6.
  EXPECT_EQ(table["s"], Value(std::string("\0/😀", 6)));
  Table numbers = table["tiny"].table();
  // 1E-999 is too small for a double and becomes 0 rather than an error.
  EXPECT_EQ(numbers[1], Value(0));
  EXPECT_EQ(numbers[2], Value(-5));
  EXPECT_EQ(numbers[3], Value(1e308));
  // 9007199254740993 is 2^53 + 1, which a double can't hold, so it is rounded to 2^53.
  EXPECT_EQ(numbers[4], Value(9007199254740992.0));
}

TEST_F(JsonTest, IsAlwaysUtf8) {
  // The byte E9 would begin a sequence of three bytes, but a dot follows. Only E9 is replaced, and
  // the dot survives.
  EXPECT_EQ(Json::to_string(Table{{"file", "Caf\xe9.jpg"}, {"tag \xff", 1}}),
            "{\"file\":\"Caf\uFFFD.jpg\",\"tag \uFFFD\":1}");
  // A high surrogate counts only if a low one follows directly. In the fourth case the first is
  // replaced, and the second still forms a pair. In the sixth, the backslash itself is escaped, so
  // no surrogate is read at all.
  const std::pair<const char*, const char*> cases[] = {
      {R"("\ud83d\ude00")", "😀"},
      {R"("\ud83dx")", "\uFFFDx"},
      {R"("\ude00\ud83d")", "\uFFFD\uFFFD"},
      {R"("\ud83d\ud83d\ude00")", "\uFFFD😀"},
      {R"("\ud83d\u0041")", "\uFFFDA"},
      {R"("\\ud83d")", R"(\ud83d)"},
      {R"("\ud83d\n")", "\uFFFD\n"},
      {R"("\uD83D")", "\uFFFD"},
  };
  for (auto& [text, value] : cases) EXPECT_EQ(Json::to_value(text), Value(value)) << text;
  // An escape without four hexadecimal digits is an error; U+FFFD replaces only well-formed
  // escapes that lack their partner.
  EXPECT_THROW(Json::to_value(R"("\ud83)"), Error);
  EXPECT_THROW(Json::to_value(R"("\ud8-1")"), Error);
}

TEST_F(JsonTest, TablesAreArraysOrObjectsByTheirKeys) {
  // One key that isn't a positive whole number, such as 0, 1.5 or the text "2", turns the whole
  // table into an object. Reading {} gives an ordinary empty table, so it is written as [] again.
  const std::pair<Value, const char*> cases[] = {
      {{}, "null"},
      {Table(), "[]"},
      {Json::emptyObject(), "{}"},
      {Table{{"links", Json::emptyObject()}}, R"({"links":{}})"},
      {Table::list({NAN}), "[-0]"},
      {Json::to_value("{}"), "[]"},
      {Table{{"2", "two"}}, R"({"2":"two"})"},
      {Table{{true, true}}, R"({"true":true})"},
      {Table{{4, "d"}, {2, "b"}}, R"([null,"b",null,"d"])"},
      {Table{{0, "a"}, {1, "b"}}, R"({"0":"a","1":"b"})"},
      {Table{{1.5, "a"}, {"z", 1}, {"b", 2}, {false, 3}}, R"({"false":3,"1.5":"a","b":2,"z":1})"},
  };
  for (auto& [value, text] : cases) EXPECT_EQ(Json::to_string(value), text);
}

TEST_F(JsonTest, RefusesWhatIsNoJson) {
  // The inputs are strings with a length, so that the last case can contain a zero byte.
  const std::pair<std::string, std::string> cases[] = {
      {"", "JSON parse error: premature EOF"},
      {"{\"a\":1", "JSON parse error: premature EOF"},
      {"[1] 2", "JSON parse error: trailing garbage"},
      {"{1:2}", "JSON parse error: invalid object key (must be a string)"},
      {"[1,]", "JSON parse error: unallowed token at this point in JSON text"},
      {"[01]", "JSON parse error: after array element, I expect ',' or ']'"},
      {"<html>", "JSON lexical error: invalid char in json text."},
      {"\"\xff\"", "JSON lexical error: invalid bytes in UTF8 string."},
      {std::string("[1\0]", 4), "JSON lexical error: invalid char in json text."},
  };
  for (auto& [text, message] : cases)
    EXPECT_EQ(errorOf([&] { Json::to_value(text); }), message) << text;
}

TEST_F(JsonTest, HasLimits) {
  // Exactly 100 levels are accepted; the additional pair of brackets below makes 101.
  std::string deepest = std::string(100, '[') + std::string(100, ']');
  EXPECT_EQ(Json::to_string(Json::to_value(deepest)), deepest);
  EXPECT_EQ(errorOf([&] { Json::to_value("[" + deepest + "]"); }),
            "JSON text nested deeper than 100 levels");
  EXPECT_THROW(Json::to_value(std::string(1'000'000, '[')), Error);
  EXPECT_EQ(errorOf([] { Json::to_value(std::string(Json::kLongest + 1, ' ')); }),
            "JSON text longer than 33554432 bytes");

  Table recursive;
  // The table now contains itself, so only the depth limit ends the writing.
  recursive.set("self", recursive);
  EXPECT_EQ(errorOf([&] { Json::to_string(recursive); }),
            "JSON can't hold recursive tables, or nested tables deeper than 100 levels");
  recursive.set("self", {});
  // The key is a positive whole number, which selects the array form, but nearly 1e12 elements
  // would have to be filled with null.
  EXPECT_THROW(Json::to_string(Table{{1e12, 1}}), Error);
  EXPECT_EQ(errorOf([] { Json::to_string(Table::list({Function([] {})})); }),
            "JSON can't hold a value of type function");
}

TEST_F(JsonTest, ReportsEventsInTheirOrder) {
  struct Recorder final : Json::Events {
    void open_array() override { seen += "["; }
    void open_object() override { seen += "{"; }
    void object_key(std::string_view name) override { seen += std::string(name) + ":"; }
    void value(Value value) override {
      // An Error from a callback must reach the caller of the parser with its own message.
      if (value.isText()) throw Error("no texts, please");
      seen += value.toText() + " ";
    }
    void close() override { seen += ")"; }
    std::string seen;
  } recorder;
  Json::Parser parser(recorder);
  parser(R"({"a":[1,null],"b":{}})");
  EXPECT_EQ(recorder.seen, "{a:[1 null )b:{))");
  EXPECT_EQ(errorOf([&] { parser(R"([1,"x",2])"); }), "no texts, please");
}

TEST_F(JsonTest, WritesPieceByPiece) {
  std::string written;
  Json::Generator generator(nullptr, [&](std::string_view piece) { written += piece; });
  generator.open_object();
  generator.string("numbers");
  generator.open_array();
  // `integer` drops the fraction, so 10.3 is written as 10, while `number` keeps it.
  generator.integer(10.3);
  generator.number(10.3);
  generator.value(Table::list({"x"}));
  generator.null();
  generator.close();
  generator.string("o");
  generator.open_object();
  generator.close();
  // Inside an object, a value needs a name first. The refused call must write nothing and leave
  // the generator usable, as the text compared below shows.
  EXPECT_THROW(generator.boolean(true), Error) << "a name is missing";
  generator.string("end");
  generator.boolean(true);
  generator.close();
  EXPECT_EQ(written, R"({"numbers":[10,10.3,["x"],null],"o":{},"end":true})");
  // Nothing is open any more, so there is nothing to close.
  EXPECT_THROW(generator.close(), Error);
}

}  // namespace
}  // namespace talvo
