#include "runtime/HxZString.h"

#include "testing/Simulated.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"
#include "util/LkPrefs.h"

namespace talvo {

using HxZString::fromZString;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

class HxZStringTest : public sim::Simulated {
 protected:
  void translate(std::string_view file, const char* name = "TranslatedStrings") {
    const std::string& path = device.disk().folders().paths.at(name);
    ASSERT_TRUE(LkFileUtils::mkdir(LkPathUtils::parent(path)).isData());
    ASSERT_TRUE(LkFileUtils::replaceFile(path, file).isData());
  }
  std::vector<std::string> takePrinted() { return std::exchange(device.printed(), {}); }
};

TEST_F(HxZStringTest, GivesTheDefaultText) {
  const std::pair<const char*, const char*> cases[] = {
      {"$$$/ZString/test/plainString=This is plain", "This is plain"},
      {"$$$/test=a=b", "a=b"},
      {"$$$/test=", ""},
      {"$$$/test=A \\\"word\\\" of it", "A \"word\" of it"},
      {"$$$/test=^r^n^B^C^D^I^R^S^T^!", "\r\n\u2022\u00A9\u00B0\u2206\u00AE\u2211\u2122\u00AC"},
      {"$$$/test=^{^}^'^[^]^e^E^d^L^V^#^`^^^.",
       "\u2018\u2019\u2019\u201C\u201D\u00E9\u00EA\u0394\\|\u2318`^\u2026"},
      {"$$$/test=^U+65E5^U+672c^U+8a9e ^U+0041^U+00e9", "日本語 Aé"},
      {"$$$/test=hat at the end^", "hat at the end^"},
  };
  for (auto& [zstring, text] : cases) {
    EXPECT_EQ(fromZString(zstring), text);
    EXPECT_EQ(HxZString::fromNativeCodeZString(zstring), text);
  }
  EXPECT_THAT(takePrinted(), IsEmpty());
}

TEST_F(HxZStringTest, LeavesWhatItDoesNotKnow) {
  EXPECT_EQ(fromZString("$$$/test=^Z"), "^Z");
  EXPECT_EQ(fromZString("$$$/test=^U+12"), "^U+12");
  EXPECT_EQ(fromZString("$$$/test=^U+00x1"), "\x01");
  EXPECT_THAT(
      takePrinted(),
      ElementsAre("HxZString.stringWithReplacedHatSequences: Unrecognized hat sequence: ^Z in "
                  "\"^Z\"",
                  "HxZString.stringWithReplacedHatSequences: Unrecognized hat sequence: ^U in "
                  "\"^U+12\"",
                  "HxZString.hexCharToNibble given a non-hex character: x"));
}

TEST_F(HxZStringTest, FillsPlaceholders) {
  EXPECT_EQ(fromZString("$$$/test=A ZString with ^1 ^2 ^3 substitution^4.", "a", "few", "hat", "s"),
            "A ZString with a few hat substitutions.");
  EXPECT_EQ(
      fromZString(Table{{1, "$$$/test={one} {two}, {one} of ^1"}, {"one", "a"}, {"two", 2}}, "all"),
      "a 2, a of all");
  EXPECT_EQ(fromZString("$$$/test=^1 of ^1, ^2%", 42, "100%d"), "42 of 42, 100%d%");
  EXPECT_THAT(takePrinted(), IsEmpty());
}

TEST_F(HxZStringTest, ReplacementsStayAsTheUserWroteThem) {
  EXPECT_EQ(fromZString("$$$/test=^1 and ^2", "^2 {x} ^n \\\"", "^1"), "^2 {x} ^n \\\" and ^1");
  EXPECT_EQ(fromZString(Table{{1, "$$$/test={a}{b}^1"}, {"a", "{b}"}, {"b", "^1"}}, "{a}"),
            "{b}^1{a}");
  EXPECT_EQ(fromZString("$$$/test=^^1", "no placeholder"), "^1");
}

TEST_F(HxZStringTest, ReportsReplacementsThatDontMatch) {
  EXPECT_EQ(fromZString("$$$/test=too ^1 ^2", "few"), "too few ^2");
  EXPECT_EQ(fromZString("$$$/test=too ^1", "many", "of them"), "too many");
  EXPECT_EQ(fromZString(Table{{1, "$$$/test={one} {two}"}, {"one", 1}, {"three", 3}}), "1 {two}");
  EXPECT_EQ(fromZString("$$$/test=hat (^1)", Value()), "hat ()");
  EXPECT_EQ(fromZString("$$$/test=^1", 1.5), "1.5");
  EXPECT_EQ(fromZString(Table{{1, "$$$/test={a}"}, {"a", true}}), "true");
  EXPECT_THAT(
      takePrinted(),
      ElementsAre("HxZString.fromZString: Found substitution points for which replacements were "
                  "missing in \"too ^1 ^2\"",
                  "HxZString.replaceHat: expected a replacement for ^2 but had none in \"too ^1\"",
                  "HxZString.replacePlaceholder: expected a replacement for {three} but had none "
                  "in \"{one} {two}\"",
                  "HxZString.replaceHat with nil replacement, using empty string instead; "
                  "str=\"hat (^1)\", whichHat=\"1\"",
                  "HxZString.replaceHat with non-integral number replacement, using tostring() "
                  "instead; str=\"^1\", whichHat=\"1\", replacement=\"1.5\"",
                  "HxZString.replacePlaceholder with non-string replacement, using tostring() "
                  "instead; str=\"{a}\", key=\"a\", replacement=\"true\""));
}

TEST_F(HxZStringTest, RefusesWhatIsNoZString) {
  for (const char* bad : {"", "plain", "$/test=one", "x$$$/test=x", "$$$/test", "$$$/test=\xff"}) {
    EXPECT_THROW(fromZString(bad), Error) << bad;
    EXPECT_THROW(HxZString::fromNativeCodeZString(bad), Error) << bad;
  }
  EXPECT_THROW(fromZString(Table{{"name", "x"}}), Error);
}

TEST_F(HxZStringTest, GivesTheTranslation) {
  translate("\"$$$/Album/Count=^1 Fotos in ^[^2^]\"\r\n\"$$$/Empty=\"");
  EXPECT_EQ(fromZString("$$$/Album/Count=^1 photos in ^2", 3, "Überlingen"),
            "3 Fotos in “Überlingen”");
  EXPECT_EQ(fromZString("$$$/Empty=Nothing"), "");
  EXPECT_EQ(fromZString("$$$/album/count=Count"), "Count");
}

TEST_F(HxZStringTest, ShowsMockTranslationsToDevelopers) {
  translate("\"$$$/Foo=Bär\"");
  translate("\"$$$/Foo=[[Foo]]\"", "MockZStrings");
  LkPrefs::set("lk_useMockZstrings", true);
  EXPECT_EQ(fromZString("$$$/Foo=Bar"), "[[Foo]]");
}

TEST_F(HxZStringTest, GivesTheDefaultTextWhileTheDiskFails) {
  translate("\"$$$/Foo=Translated\"");
  device.disk().faults = {.worksFor = 0};
  EXPECT_EQ(fromZString("$$$/Foo=Bar"), "Bar");
  device.disk().faults = {};
  EXPECT_EQ(fromZString("$$$/Foo=Bar"), "Translated");
}

TEST_F(HxZStringTest, ReadsTranslationsFiles) {
  const HxZString::TranslationMap known{{"$$$/Foo/Bar", "Known"}, {"$$$/Known", "Known"}};
  EXPECT_EQ(HxZString::makeTranslationMap("/missing", known), known);
  translate(
      "\xEF\xBB\xBF\"$$$/Foo/Bar=Baz\"\r\n\n"
      "\"$$$/Foo/Baz=a \\\"b\\\" = ä\" comment\r"
      "\"$$$/Foo/Bar=Later\"");
  const std::string path = LkPathUtils::getStandardFilePath("TranslatedStrings");
  EXPECT_THAT(HxZString::makeTranslationMap(path, known),
              ElementsAre(Pair("$$$/Foo/Bar", "Later"), Pair("$$$/Foo/Baz", "a \\\"b\\\" = ä"),
                          Pair("$$$/Known", "Known")));
  for (const char* bad : {"\"$$$/Foo/Bad=Bad", "$$$/Foo=Bar\"", "\"$$$/Foo\"", "\"", "x"}) {
    translate(bad);
    EXPECT_THROW(HxZString::makeTranslationMap(path), Error) << bad;
    EXPECT_THROW(fromZString("$$$/Foo=Bar"), Error) << bad;
  }
}

}  // namespace talvo
