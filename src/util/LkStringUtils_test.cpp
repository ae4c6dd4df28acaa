#include "util/LkStringUtils.h"

#include "testing/Simulated.h"

namespace talvo {

using testing::ElementsAre;
using testing::Optional;

class LkStringUtilsTest : public sim::Simulated {};

TEST_F(LkStringUtilsTest, SplitsAtEverySeparator) {
  EXPECT_THAT(LkStringUtils::split("hello,world", ","), ElementsAre("hello", "world"));
  EXPECT_THAT(LkStringUtils::split("a,,b,", ","), ElementsAre("a", "", "b", ""));
  EXPECT_THAT(LkStringUtils::split("", ","), ElementsAre(""));
  EXPECT_THAT(LkStringUtils::split("1.2%d", "."), ElementsAre("1", "2%d"));
  EXPECT_THROW(LkStringUtils::split("abc", ""), Error);
  EXPECT_EQ(LkStringUtils::join({"a", "", "b", ""}, ", "), "a, , b, ");
  EXPECT_EQ(LkStringUtils::join({}, ", "), "");
}

using Compare = int (*)(std::string_view, std::string_view);
void expectOrder(Compare compare, const std::vector<std::string>& names) {
  for (size_t i = 0; i < names.size(); i++)
    for (size_t k = 0; k < names.size(); k++)
      EXPECT_EQ(compare(names[i], names[k]), i < k ? -1 : i > k) << names[i] << " " << names[k];
}

TEST_F(LkStringUtilsTest, OrdersNames) {
  expectOrder(LkStringUtils::localizedStringCompare,
              {"A", "N", "n", "N1", "n1", "N2", "n2", "N10", "n10", "Ñ", "Ñ1", "Ñ2", "Ñ10", "Z"});
  expectOrder(LkStringUtils::localizedStandardStringCompare,
              {"A", "n", "N", "Ñ", "n1", "N1", "Ñ1", "n2", "N2", "Ñ2", "n10", "N10", "Ñ10", "Z"});
  for (Compare compare :
       {LkStringUtils::localizedStringCompare, LkStringUtils::localizedStandardStringCompare}) {
    expectOrder(compare, {"", "Abc", "Def", "\xff"});
    EXPECT_EQ(compare("N\u0303", "Ñ"), 0) << "the same letter, composed and not";
  }
}

TEST_F(LkStringUtilsTest, OrdersNamesAsTheUsersLanguageDoes) {
  device.localization().localeId = "da-DK";
  expectOrder(LkStringUtils::localizedStandardStringCompare, {"a", "z", "Ærø", "ø", "Århus"});
  expectOrder(LkStringUtils::localizedStringCompare, {"a", "z", "Ærø", "ø", "Århus"});
}

TEST_F(LkStringUtilsTest, AMeaninglessLanguageCountsAsEnglish) {
  device.localization().localeId = "no such language!";
  expectOrder(LkStringUtils::localizedStandardStringCompare, {"a", "n", "ñ", "z"});
}

TEST_F(LkStringUtilsTest, ChangesCaseTheSameWayInEveryLanguage) {
  device.localization().localeId = "tr-TR";
  EXPECT_EQ(LkStringUtils::lower("  AbC İÄß I "), "  abc i\u0307äß i ");
  EXPECT_EQ(LkStringUtils::upper("  AbC äß i "), "  ABC ÄSS I ");
  EXPECT_EQ(LkStringUtils::lower(""), "");
  EXPECT_EQ(LkStringUtils::lower("A\xff\xc3"), "a\xff\xc3");
}

TEST_F(LkStringUtilsTest, TrimsWhiteSpace) {
  EXPECT_EQ(LkStringUtils::trim(" \t\r\n\u00A0\u3000Ab  C\u2028 "), "Ab  C");
  EXPECT_EQ(LkStringUtils::trim("Abä"), "Abä");
  EXPECT_EQ(LkStringUtils::trim(" \u3000 "), "");
  EXPECT_EQ(LkStringUtils::trim(""), "");
  EXPECT_EQ(LkStringUtils::trim(" \xff\x80 "), "\xff\x80");
}

TEST_F(LkStringUtilsTest, MakesUtf8OfWhateverComes) {
  const struct {
    std::string bytes, text;
    bool isPrintable;
  } cases[] = {
      {"", "", true},
      {"Jürgen 😀 in a longer text", "Jürgen 😀 in a longer text", true},
      {"Caf\xe9.jpg", "Caf\uFFFD.jpg", false},
      {"cut off \xf0\x9f\x98", "cut off \uFFFD", false},
      {"\xed\xa0\xbd", "\uFFFD\uFFFD\uFFFD", false},  // half of a surrogate pair
      {"/\xc0\xaf", "/\uFFFD\uFFFD", false},          // an overlong "/"
      {"line\nfeed", "line\nfeed", false},
      {"\u0085", "\u0085", false},
  };
  for (auto& [bytes, text, isPrintable] : cases) {
    EXPECT_EQ(LkStringUtils::toUtf8(bytes), text);
    EXPECT_EQ(LkStringUtils::isUtf8(bytes), bytes == text) << bytes;
    EXPECT_EQ(LkStringUtils::isPrintable(bytes), isPrintable) << bytes;
  }
}

TEST_F(LkStringUtilsTest, WritesAndReadsBase64) {
  const std::pair<std::string, std::string> cases[] = {
      {"", ""},        {"f", "Zg=="},          {"fo", "Zm8="},
      {"foo", "Zm9v"}, {"foobar", "Zm9vYmFy"}, {std::string("\xff\xef\0\xfb", 4), "/+8A+w=="}};
  for (auto& [bytes, text] : cases) {
    EXPECT_EQ(LkStringUtils::encodeBase64(bytes), text);
    EXPECT_THAT(LkStringUtils::decodeBase64AsString(text), Optional(bytes));
    EXPECT_EQ(LkStringUtils::decodeBase64(text)->view(), bytes);
  }
  EXPECT_THAT(LkStringUtils::decodeBase64AsString("Zm9v\r\nYg"), Optional(std::string("foob")));
  for (const char* bad : {"Z", "Zg=", "Zg===", "Z===", "=", "Zg==Zg==", "Zm9%", "Zm9\xff"}) {
    EXPECT_FALSE(LkStringUtils::decodeBase64AsString(bad)) << bad;
    EXPECT_FALSE(LkStringUtils::decodeBase64(bad)) << bad;
  }
}

TEST_F(LkStringUtilsTest, WritesForOthersToRead) {
  EXPECT_EQ(LkStringUtils::convertToHex("TestStringData"), "54657374537472696e6744617461");
  EXPECT_EQ(LkStringUtils::convertToHex("\xff\x0a"), "ff0a");
  EXPECT_EQ(LkStringUtils::escapeHtml("<a href=\"x\">\t(&amp;)</a>"),
            "&lt;a href=\"x\"&gt;\t(&amp;amp;)&lt;/a&gt;");
  EXPECT_EQ(LkStringUtils::escapeHtml(42), "42");
  EXPECT_EQ(LkStringUtils::getBaseContentType("image/jpeg;key=value;key2=value2"), "image/jpeg");
  EXPECT_EQ(LkStringUtils::getBaseContentType("image/jpeg"), "image/jpeg");
}

}  // namespace talvo
