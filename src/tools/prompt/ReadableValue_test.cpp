/*
 * Compares the lines that `readableLines` makes with expected outputs, mostly at 40 columns, and
 * checks the width functions of `ScreenText` directly. The fixture's `shown` joins the lines into
 * one text, so that a layout can be read as a whole in the expected string.
 */
#include "tools/prompt/ReadableValue.h"

#include "core/PlainValues.h"
#include "testing/Documents.h"
#include "testing/Simulated.h"
#include "tools/prompt/ScreenText.h"

namespace talvo {
namespace {

struct ReadableValueTest : sim::Simulated {
  static std::string shown(const Value& value, bool all = false) {
    // The expected raw strings begin on a line of their own, so the text starts with a line end
    // too.
    std::string text = "\n";
    for (const std::string& line : readableLines(value, {.columns = 40, .showsAll = all}))
      text += line + "\n";
    return text;
  }
};

TEST_F(ReadableValueTest, Records) {
  EXPECT_EQ(
      shown(tableOf(R"({title = "Müller", done = false, number = "12", size = {w = 4, h = 0.123456},
                              places = {"Oslo", "北京"}, empty = {}, none = ""})")),
      R"(
done    false
empty   {}
none    ""
number  "12"
places  Oslo, 北京
size
  h  0.1235
  w  4
title   Müller
)");
}

TEST_F(ReadableValueTest, ListsOfRecords) {
  Table photos;
  for (int i = 1; i <= 12; i++)
    photos.append(Table{{"name", "IMG_" + std::to_string(i) + ".jpg"},
                        {"caption", i == 2 ? Value("北京") : Value()},
                        {"description", "a text that would take the width of the whole table"}});
  // `caption` and its gap use 9 of 40 columns. `description` is cut to 32 and no longer fits, but
  // `name` needs only 10.
  EXPECT_EQ(shown(photos), R"(
caption  name
         IMG_1.jpg
北京     IMG_2.jpg
         IMG_3.jpg
         IMG_4.jpg
         IMG_5.jpg
         IMG_6.jpg
         IMG_7.jpg
         IMG_8.jpg
         IMG_9.jpg
         IMG_10.jpg
10 of 12
also: description
)");
  // These are the heading and all twelve rows, without lines for a count or for hidden columns.
  EXPECT_EQ(readableLines(photos, {.showsAll = true}).size(), 13);
}

TEST_F(ReadableValueTest, LongTextsAndData) {
  std::string page = "<html>\n" + std::string(1000, 'x');
  EXPECT_EQ(shown(page), "\n<html> xxxxxxxxxxxxx…  (1007 characters)\n");
  // The name and its gap take 6 columns and the count 19, which leaves 15 for the text and its
  // "…".
  EXPECT_EQ(shown(Table{{"page", page}}), "\npage  <html> xxxxxxx…  (1007 characters)\n");
  EXPECT_EQ(shown(page, true), "\n" + page + "\n");
  EXPECT_EQ(shown(make<DataBlob>(std::string(7, ' '))), "\ndata of 7 bytes\n");
}

TEST_F(ReadableValueTest, ScreensOfRows) {
  EXPECT_EQ(shown(tableOf(R"({title = "Album", sections = {
      {title = "Name", rows = {{cellType = "textField", initialValue = "Norway"}}},
      {title = "Owner", rows = {{}}},
      {rows = {{title = "Allow Downloads", valueType = "switch", state = false,
                event = "setAllowDownloads"},
               {title = "Oslo", accessory = "check", event = "select", eventId = "12"}}}}})")),
            R"(
Album
Name
  Norway
Owner

  Allow Downloads           off                         setAllowDownloads(on or off)
  Oslo ✓                                                select("12")
)");
}

TEST_F(ReadableValueTest, Pictures) {
  // Two columns are red above blue, the third is green above black.
  std::string pixels;
  // Each row is repeated, and a character shows two pixels, one above the other, so both halves
  // have the same colour. `append` needs the length, since the pixels contain zero bytes.
  for (const char* row : {"\xff\0\0\xff", "\0\0\xff\xff"})
    for (int i = 0; i < 2; i++)
      for (const char* pixel : {row, row, *row ? "\0\xff\0\xff" : "\0\0\0\xff"})
        pixels.append(pixel, 4);
  const Value picture = make<LkImage>(3, 4, pixels);
  EXPECT_EQ(shown(picture), "\npicture 3 × 4\n");
  EXPECT_THAT(readableLines(picture, {.colours = Colours::all}),
              testing::ElementsAre(
                  "\x1b[38;2;255;0;0m\x1b[48;2;255;0;0m▀\x1b[38;2;255;0;0m\x1b[48;2;255;0;0m▀"
                  "\x1b[38;2;0;255;0m\x1b[48;2;0;255;0m▀\x1b[0m",
                  "\x1b[38;2;0;0;255m\x1b[48;2;0;0;255m▀\x1b[38;2;0;0;255m\x1b[48;2;0;0;255m▀"
                  "\x1b[38;2;0;0;0m\x1b[48;2;0;0;0m▀\x1b[0m"));
  EXPECT_THAT(drawPicture(*picture.as<LkImage>(), 1, Colours::few),
              testing::ElementsAre("\x1b[38;5;53m▀\x1b[0m"));
}

TEST_F(ReadableValueTest, NothingSteersTheTerminal) {
  // The escape, the C1 control and the carriage return become blanks, and the invalid byte a
  // question mark. The blank at the end is why the text is quoted.
  EXPECT_EQ(shown("a\x1b[2Jb\xff\u0085"
                  "c\r"),
            "\n\"a [2Jb? c \"\n");
  EXPECT_EQ(shown("a\x1b]0;b\nc", true), "\na ]0;b\nc\n");
  const Table row{{"title", "a\x1b[2J"}, {"event", "select"}, {"eventId", "b\x1b[2J"}};
  const Table section{{"title", "c\x1b[2J"}, {"rows", Table::list({row})}};
  // The escapes are in the screen's title, a heading, a row's title and an event's argument, which
  // take different paths to the output.
  EXPECT_THAT(shown(Table{{"title", "d\x1b[2J"}, {"sections", Table::list({section})}}),
              testing::Not(testing::HasSubstr("\x1b")));
}

TEST_F(ReadableValueTest, CutsByColumns) {
  EXPECT_EQ(ScreenText::cut("北京北京", 8), "北京北京");
  // Three characters take 6 columns, and the "…" is the seventh.
  EXPECT_EQ(ScreenText::cut("北京北京", 7), "北京北…");
  EXPECT_EQ(ScreenText::cut("北京北京", 6), "北京…");
  EXPECT_EQ(ScreenText::columnsOf("e\u0301x"), 2);
  EXPECT_EQ(ScreenText::columnsOf("\x1b[31m\x1b[41mab\x1b[0m"), 2);
}

}  // namespace
}  // namespace talvo
