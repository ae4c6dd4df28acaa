/*
 * Runs a table of types through one bag, with values that each type accepts or refuses, and checks
 * under which type a stored value can be read.
 */
#include "extras/HxBaseProperties.h"

#include "core/Call.h"
#include "core/PlainValues.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using HxBasePropertiesTest = sim::Simulated;

TEST_F(HxBasePropertiesTest, HoldsWhatIsOfItsType) {
  Value blob = make<DataBlob>(std::string("bytes"));
  Table texts = Table::list({"a", "b"});
  struct Case {
    const char* type;
    std::vector<Value> good, bad;
  };
  // Some refused values are near misses: 1.5 is no int, -1 is no uint, and a stringlist may hold
  // neither a number nor a named field. There is no type date, so adding one raises an Error
  // whatever the value.
  const Case cases[] = {
      {"string", {"", "text"}, {texts, 1, {}}},
      {"int", {-1, 7}, {Function([] {}), false, "< foo >", 1.5}},
      {"uint", {0, 7}, {-1, "7"}},
      {"bool", {false, true}, {1, "< foo >", texts}},
      {"float", {1.12}, {false, "1"}},
      {"double", {1.1234}, {texts}},
      {"stringlist", {texts, Table()}, {"a", Table::list({"a", 1}), Table{{"a", "b"}}}},
      {"LkData", {blob}, {false, 1, "text"}},
      {"date", {}, {1}},
  };
  auto bag = HxBaseProperties::create();
  for (const Case& c : cases) {
    for (const Value& value : c.good) {
      bag->addProperty("key", c.type, value);
      EXPECT_EQ(bag->property("key", c.type), value) << c.type;
    }
    for (const Value& value : c.bad)
      EXPECT_THROW(bag->addProperty("key", c.type, value), Error) << c.type << value.toText();
  }
  // The blob was the last value stored under the key, so its type is now LkData.
  EXPECT_EQ(bag->property("key", "string"), Value());
  bag->close();
  // This type matched until close() emptied the bag.
  EXPECT_EQ(bag->property("key", "LkData"), Value());
}

}  // namespace
}  // namespace talvo
