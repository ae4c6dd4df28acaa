#include "core/JsonNull.h"
#include "core/LkTableArchiving.h"
#include "core/LkTableUtils.h"
#include "core/PlainValues.h"
#include "testing/Simulated.h"
#include "util/LkJsonDecoder.h"
#include "util/LkJsonEncoder.h"

namespace talvo {
namespace {

using namespace LkJsonDecoder;

struct LkJsonTest : sim::Simulated {};

TEST_F(LkJsonTest, WebSafeTextBeginsWithAGuardThatTheDecoderRemoves) {
  Table answer{{"albums", Table::list({Table{{"title", "Norway"}}, "x"})}, {"total", 2}};
  std::string text = LkJsonEncoder::encodeWebSafeJson(answer);
  EXPECT_EQ(text, "while (1) {}\n" + LkJsonEncoder::encodeZuUploadJson(answer));
  EXPECT_TRUE(LkTableUtils::deepEquals(decodeWebSafeJson(text), answer));

  for (const char* guard : {"", "while(1){}", " \t while\v(\f1\r\n) {}\n\n"})
    EXPECT_EQ(decodeWebSafeJson(guard + std::string("[7]")).table()[1], Value(7)) << guard;
  for (const char* guard : {"while (1) { }", "while (1) {} while (1) {}", "while (2) {}"})
    EXPECT_THROW(decodeWebSafeJson(guard + std::string("[7]")), Error) << guard;
}

TEST_F(LkJsonTest, EmptyTextIsAnEmptyTableWithANotice) {
  EXPECT_TRUE(decodeWebSafeJson("", true).table().empty());
  EXPECT_TRUE(decodeWebSafeJson_stripNull_ignoreEmpty("").table().empty());
  EXPECT_THAT(device.printed(), testing::IsEmpty());
  EXPECT_TRUE(decodeWebSafeJson_stripNull("").table().empty());
  ASSERT_EQ(device.printed().size(), 1u);
  EXPECT_THAT(device.printed()[0],
              testing::AllOf(
                  testing::StartsWith("attempted to parse empty JSON string at stack traceback:\n"),
                  testing::HasSubstr("LkJson_test.cpp")));
}

TEST_F(LkJsonTest, DecodesBlobsAndGivesBackWhatIsNoText) {
  auto blob = make<DataBlob>(std::make_shared<const std::string>("[1]"));
  EXPECT_EQ(decodeWebSafeJson(blob).table()[1], Value(1));
  Table table;
  for (const Value& value : {Value(), Value(table), Value(5)})
    EXPECT_EQ(decodeWebSafeJson(value), value);
}

TEST_F(LkJsonTest, StrippedNullsReadAsAbsent) {
  Table table =
      decodeWebSafeJson_stripNull(R"({"a":null,"b":{"c":null,"d":1},"list":[null,2,null,[null]]})")
          .table();
  EXPECT_TRUE(LkTableUtils::deepEquals(
      table, Table{{"b", Table{{"d", 1}}}, {"list", Table::list({{}, 2, {}, Table()})}}));
  EXPECT_EQ(decodeWebSafeJson_stripNull("null"), JsonNull::value());
}

TEST_F(LkJsonTest, MapsTheDataOfAnOutcome) {
  Outcome data = decodeWebSafeJson_stripNullP(Outcome::data(R"({"a":1,"b":null})", "info"));
  ASSERT_EQ(data.values().size(), 2u);
  EXPECT_EQ(data[0].table().count(), 1u);
  EXPECT_EQ(data[1], Value("info"));
  Outcome error = Outcome::error("message", 7);
  EXPECT_TRUE(decodeWebSafeJson_stripNullP(error).isSame(error));
  EXPECT_TRUE(decodeWebSafeJson_stripNull_ignoreEmptyP(Outcome::canceled()).isCanceled());
  EXPECT_TRUE(decodeWebSafeJson_stripNull_ignoreEmptyP(Outcome::data(""))[0].table().empty());
  EXPECT_THAT(device.printed(), testing::IsEmpty());
}

TEST_F(LkJsonTest, ADocumentArchivesToTheSameTextWhateverTheOrderOfItsMembers) {
  for (const char* text : {"while (1) {}\n{\"l\":[1,2],\"a\":{\"z\":null,\"n\":0.1}}",
                           "while (1) {}\n{\"a\":{\"n\":0.1,\"z\":null},\"l\":[1,2]}"}) {
    std::string archived =
        LkTableArchiving::simpleTableToChunkString(decodeWebSafeJson_stripNull(text).table());
    EXPECT_EQ(archived, "{\n\ta = {\n\t\tn = 0.1,\n\t},\n\tl = {\n\t\t1,\n\t\t2,\n\t},\n}");
    EXPECT_EQ(archived.size(), 46u);
  }
}

TEST_F(LkJsonTest, PrettyTextIsIndentedWithTabs) {
  EXPECT_EQ(LkJsonEncoder::prettyPrint(Table{{"a", Table::list({1})}}),
            "{\n\t\"a\": [\n\t\t1\n\t]\n}\n");
}

}  // namespace
}  // namespace talvo
