/*
 * Checks argument specs, table fields, registered kinds and uuids by comparing what is accepted
 * with what is refused. The fixture turns a call of check into the text of its error, or "no
 * error", and its helpers accepts and refuses run several argument lists against the same specs.
 * The uuid test also covers callbacks that take a Uuid parameter.
 */
#include "core/HxArguments.h"

#include "core/Error.h"
#include "core/HxArguments_uuid.h"
#include "core/LkTableUtils.h"
#include "core/PlainValues.h"
#include "testing/ErrorOf.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

class HxArgumentsTest : public sim::Simulated {
 protected:
  using Specs = std::initializer_list<std::string_view>;
  static std::string refusal(const Values& args, Specs specs) {
    return errorOf([&] { HxArguments::check(args, specs); });
  }
  // Runs each argument list by itself and shows the list on failure, since one call covers many
  // cases.
  static void expect(bool good, Specs specs, std::initializer_list<Values> cases) {
    for (const Values& args : cases) {
      std::string shown;
      for (const Value& value : args) shown += value.toText() + ", ";
      EXPECT_EQ(refusal(args, specs) == "no error", good) << *specs.begin() << " with " << shown;
    }
  }
  static void accepts(Specs specs, std::initializer_list<Values> cases) {
    expect(true, specs, cases);
  }
  static void refuses(Specs specs, std::initializer_list<Values> cases) {
    expect(false, specs, cases);
  }
  // DataBlob reports the class name "LkData", so this value serves for both class names and
  // userdata.
  static Value blob() { return make<DataBlob>(std::string("x")); }
};

TEST_F(HxArgumentsTest, ChecksKinds) {
  Table empty;
  Function function([] {});
  accepts({"number", "string"}, {{4, "foo"}, {4, "foo", "more"}});
  // An empty pair of braces stands for an absent value; the last list leaves the second value out
  // altogether.
  refuses({"number", "string"},
          {{"baz", "foo"}, {empty, "foo"}, {{}, "foo"}, {4, 3}, {4, {}}, {4}});
  // Both spellings must behave alike, since spaces around a spec, around its kinds and after the
  // question mark are ignored.
  for (Specs specs :
       {Specs{"? number | table", "  string|table  "}, Specs{"?number|table", "string | table"}}) {
    accepts(specs, {{4, "foo"}, {{}, "foo"}, {empty, "foo"}, {4, empty}, {{}, empty}});
    refuses(specs, {{"baz", "foo"}, {4, 3}, {4, {}}, {4}});
  }
  accepts({"?number", "?number"}, {{}, {1}, {Value(), 1}, {1, 1}});
  accepts({"_", "number"}, {{1, 1}, {true, 1}, {Value(), 1}});
  refuses({"_", "number"}, {{1, "foo"}});
  accepts({"callable"}, {{function}});
  refuses({"callable"}, {{}, {true}, {"foo"}, {empty}});
  // false is a value, so it isn't absent.
  accepts({"!nil"}, {{"foo"}, {false}});
  refuses({"!nil"}, {{}});
  accepts({"+string"}, {{"foo"}});
  refuses({"+string"}, {{}, {""}, {3}});
  accepts({"?+string"}, {{}, {"foo"}});
  refuses({"?+string"}, {{""}});
  accepts({"LkData"}, {{blob()}});
  accepts({"userdata"}, {{blob()}});
  // A text that equals the class name is not an object of that class.
  refuses({"LkData"}, {{}, {empty}, {"LkData"}});
  refuses({"table"}, {{blob()}, {function}});
}

TEST_F(HxArgumentsTest, SaysWhereAndWhat) {
  // The message repeats the spec as written and names the object's class rather than "userdata".
  EXPECT_EQ(refusal({1, blob()}, {"number", "?string | table"}),
            "bad argument #2 (?string | table expected, got LkData)");
  EXPECT_EQ(refusal({}, {"uuid"}), "bad argument #1 (uuid expected, got nil)");
}

TEST_F(HxArgumentsTest, KnowsRegisteredKinds) {
  Table empty;
  HxArguments::registerChecker("port", [](const Value& value) {
    return value.isNumber() && value.number() > 0 && value.number() < 1000;
  });
  accepts({"port", "?string"}, {{500, "hello"}, {500}});
  refuses({"port", "?string"}, {{-1, "string"}, {"500"}, {500, empty}});

  Table flags = LkTableUtils::mapArrayToSet(Table::list({"pick"}));
  HxArguments::registerChecker("flag", flags);
  refuses({"flag"}, {{"reject"}, {{}}, {empty}});
  // The checker looks in the table itself, so a key added after registration counts.
  flags.set("reject", "reject");
  accepts({"flag"}, {{"pick"}, {"reject"}});
  accepts({"flag | number"}, {{"pick"}, {3}});

  EXPECT_THROW(HxArguments::registerChecker("flag", flags), Error);
  HxArguments::unregisterChecker("flag");
  // Without its checker, "flag" is taken as a class name, which a text can't match.
  refuses({"flag"}, {{"pick"}});
}

TEST_F(HxArgumentsTest, ChecksTheFieldsOfTables) {
  auto fits = [](const Value& value) {
    return errorOf([&] {
             HxArguments::checkTable(value, {{"foo", "number"},
                                             {"baz", "string | boolean"},
                                             {"bleen", "?number"},
                                             {"blech", "!nil"}});
           }) == "no error";
  };
  EXPECT_TRUE(fits(Table{{"foo", 4}, {"baz", false}, {"blech", Table()}}));
  EXPECT_TRUE(fits(Table{{"foo", 4}, {"baz", "!"}, {"bleen", 7}, {"blech", 1}, {"more", 1}}));
  // "blech" is missing here, and !nil makes the field required.
  EXPECT_FALSE(fits(Table{{"foo", 4}, {"baz", false}}));
  EXPECT_FALSE(fits(Table{{"foo", "Text"}, {"baz", false}, {"blech", 1}}));
  EXPECT_FALSE(fits(Table{{"foo", 4}, {"baz", false}, {"bleen", "Howdy"}, {"blech", 1}}));
  EXPECT_FALSE(fits("Not a table"));
}

TEST_F(HxArgumentsTest, KnowsUuids) {
  const char* id = "0ecd9a31fa3c4b43a6841dc1f8877711";
  accepts({"uuid"}, {{id}, {"cf4f4b97e8c44cf9aede8257cda79404"}});
  accepts({"?uuid"}, {{}});
  // Capitals and hyphens are refused as well, so a uuid has just one spelling.
  refuses({"uuid"}, {{Table()},
                     {42},
                     {""},
                     {"12345"},
                     {"0ecd9a31fa3c4b43a6841dc1f887771x"},
                     {"0ECD9A31FA3C4B43A6841DC1F8877711"},
                     {"0ecd9a31-fa3c-4b43-a684-1dc1f8877711"}});

  auto open = [](Uuid album, std::optional<Uuid> cover) {
    return std::string(album.text()) + (cover ? " with" : " without");
  };
  // The callback's missing second argument arrives as an empty optional.
  EXPECT_EQ(callWith(open, Values{id}), id + std::string(" without"));
  EXPECT_THROW(callWith(open, Values{"12345"}), Error);
  EXPECT_THROW(Uuid("12345"), Error);
}

}  // namespace
}  // namespace talvo
