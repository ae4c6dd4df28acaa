/*
 * Sends an editor the bytes that a terminal would send, and checks the finished texts and the
 * exact codes of the drawings. The fixture completes the last word from three fixed names, and
 * treats a text that ends with "do" as unfinished. The steps of a test share one editor, so the
 * history and the position of the last drawing carry over from one to the next.
 */
#include "tools/prompt/LineEditor.h"

#include <gmock/gmock.h>

namespace talvo {
namespace {

using testing::ElementsAre;

struct LineEditorTest : testing::Test {
  std::vector<std::string> type(std::string_view bytes) {
    std::vector<std::string> texts;
    editor.type(bytes);
    while (auto text = editor.takeText()) texts.push_back(*text);
    return texts;
  }
  LineEditor editor{{
      .complete =
          [](std::string_view before) {
            // Without a blank, rfind returns npos, and adding 1 makes it 0.
            size_t start = before.rfind(' ') + 1;
            LineEditor::Completion completion{start, {}};
            for (std::string name : {"report", "reportAll", "save"})
              if (name.starts_with(before.substr(start))) completion.names.push_back(name);
            return completion;
          },
      .isUnfinished = [](const std::string& text) { return text.ends_with("do"); },
  }};
};

TEST_F(LineEditorTest, Keys) {
  // Some literals are split because a hexadecimal escape takes all the digits that follow: "\x01a"
  // would be the single byte 0x1a.
  const std::pair<const char*, const char*> cases[] = {
      {"Müller, 北京\r", "Müller, 北京"},
      {"bc\x01"
       "a\x05"
       "d\r",
       "abcd"},
      {"北京\x1b[D\x7fx\r", "x京"},
      {"abc\x1b[D\x1b[D\x1b[3~\r", "ac"},
      {"one two  \x17three\r", "one three"},
      {"one\x15two\x01\x0b!\r", "!"},
      {"\x1b[200~\none\x1b[201~\x01\x1b[D\x17\r", "\none"},
      {"\x1b[1;5Ca\x1bqb\r", "ab"},
      {"for x do\rend\r", "for x do\nend"},
  };
  for (auto& [typed, text] : cases) EXPECT_THAT(type(typed), ElementsAre(text)) << typed;
}

TEST_F(LineEditorTest, BytesMayComeOneByOne) {
  std::vector<std::string> texts;
  // Splits the paste marks, the characters and the arrow key between calls, so each has to wait in
  // the editor until it is whole.
  for (char c : std::string("\x1b[200~北\t\r京\x1b[201~\x1b[D!\r"))
    for (auto& text : type({&c, 1})) texts.push_back(text);
  EXPECT_THAT(texts, ElementsAre("北\t\n!京"));
}

TEST_F(LineEditorTest, APastedPageArrivesWhole) {
  std::string page;
  for (int i = 0; i < 100; i++) page += "\tline " + std::to_string(i) + ": Müller's \"Fjord\"\n";
  EXPECT_THAT(type("\x1b[200~" + page + "\x1b[201~\r"), ElementsAre(page));
  // Some terminals don't mark pasted text, and send Enter for each line. A tab in it is still text.
  EXPECT_THAT(type("a\tb\rc\r"), ElementsAre("a\tb", "c"));
}

TEST_F(LineEditorTest, CompletesAndRecalls) {
  type("re");
  EXPECT_THAT(type("\t"), ElementsAre());
  EXPECT_THAT(type("\r"), ElementsAre("report"));
  type("x sa");
  type("\t");
  EXPECT_THAT(type("\r"), ElementsAre("x save"));
  type("re");
  // The first Tab completes "report", and the second can't add anything, so it shows the choices.
  type("\t\t");
  EXPECT_EQ(editor.draw(40, 5), "\r\x1b[J> report\r\nreport  reportAll\x1b[1A\r\x1b[8C");
  // Both choices side by side take 6 + 2 + 9 = 17 columns. A row has to stay narrower than the
  // screen, so each gets its own.
  EXPECT_EQ(editor.draw(17, 5), "\r\x1b[J> report\r\nreport\r\nreportAll\x1b[2A\r\x1b[8C");
  type("\x15");
  // The history is "report", "x save". The third arrow finds nothing older and changes nothing.
  EXPECT_THAT(type("new\x1b[A\x1b[A\x1b[A\r"), ElementsAre("report"));
  EXPECT_THAT(type("new\x1b[A\x1b[B!\r"), ElementsAre("new!"));
  EXPECT_FALSE(editor.hasEnded());
  type("\x04");
  EXPECT_TRUE(editor.hasEnded());
}

TEST_F(LineEditorTest, Draws) {
  EXPECT_EQ(editor.draw(10, 5), "\r\x1b[J> \r\x1b[2C");
  type("12345北");  // the last character is two columns wide, so it moves to the next row
  EXPECT_EQ(editor.draw(8, 5), "\r\x1b[J> 12345\r\n北\r\x1b[2C");
  type("\x01");
  EXPECT_EQ(editor.draw(8, 5), "\x1b[1A\r\x1b[J> 12345\r\n北\x1b[1A\r\x1b[2C");
  type("\x0c");
  EXPECT_EQ(editor.draw(8, 5), "\x1b[H\r\x1b[J> 12345\r\n北\x1b[1A\r\x1b[2C");
  EXPECT_EQ(editor.leave(), "\r\n\n");
  type(
      "\x05\x15"
      "abcdef");  // the row is full, so the cursor moves to the next one
  EXPECT_EQ(editor.draw(8, 5), "\r\x1b[J> abcdef\r\n\r");
  type(
      "\x15"
      "1\x1b[200~\n2\n3\n4\n5\n6\x1b[201~");
  // Of the 4 rows one stays free, so the last 3 of the 6 lines are drawn.
  EXPECT_EQ(editor.draw(8, 4), "\x1b[1A\r\x1b[J  4\r\n  5\r\n  6\r\x1b[3C");
  for (size_t rows : {2, 1}) {
    editor.leave();
    // There is room for one line with 2 rows as well as with 1, and it is the cursor's.
    EXPECT_EQ(editor.draw(8, rows), "\r\x1b[J  6\r\x1b[3C");
  }
}

}  // namespace
}  // namespace talvo
