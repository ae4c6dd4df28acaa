/*
 * Checks undo and redo on a text that stands in for the user's work. Typing a letter changes the
 * text and records a pair of functions for it, and `typeAll` puts such letters into one
 * transaction. Since undo and redo act on the same text, its content shows which functions ran,
 * while `offered` shows what is left to undo or redo.
 */
#include "util/LkUndoManager.h"

#include "testing/Simulated.h"

namespace talvo {
namespace {

using namespace LkUndoManager;

struct LkUndoManagerTest : sim::Simulated {
  std::string text;

  /// Returns what the user can do now: undo, redo or both.
  std::string offered() {
    std::string offer;
    if (canUndoB()->valueNow().isTrue()) offer += "undo ";
    if (canRedoB()->valueNow().isTrue()) offer += "redo ";
    return offer;
  }
  // Needs an active transaction, since recording raises an Error without one. Undo takes off the
  // last letter whichever it is, so it relies on changes being undone in reverse.
  void type(char letter) {
    text += letter;
    addUndoRedoFunctions([this] { text.pop_back(); }, [this, letter] { text += letter; });
  }
  void typeAll(const std::string& letters) {
    beginTransaction("Type " + letters);
    for (char letter : letters) type(letter);
    commit();
  }
};

TEST_F(LkUndoManagerTest, TakesTransactionsBackAndMakesThemAgain) {
  EXPECT_EQ(offered(), "");
  beginTransaction("Type");
  type('a');
  EXPECT_TRUE(isTransactionActive());
  EXPECT_EQ(offered(), "");
  type('b');
  commit();
  // If this second commit added an empty transaction, the two undos below would stop at "ab".
  commit();
  EXPECT_EQ(offered(), "undo ");
  typeAll("cd");
  undo();
  EXPECT_EQ(text, "ab");
  EXPECT_EQ(offered(), "undo redo ");
  undo();
  EXPECT_EQ(text, "");
  EXPECT_EQ(offered(), "redo ");
  redo();
  redo();
  EXPECT_EQ(text, "abcd");
  EXPECT_EQ(offered(), "undo ");
}

TEST_F(LkUndoManagerTest, ANewTransactionLeavesWhatCanBeRedone) {
  typeAll("a");
  undo();
  beginTransaction("Nothing");
  EXPECT_EQ(offered(), "");
  rollback();
  EXPECT_EQ(offered(), "redo ");
  // A transaction without changes still counts as one to undo.
  typeAll("");
  EXPECT_EQ(offered(), "undo redo ");
  redo();
  EXPECT_EQ(text, "a");
  clearStack();
  EXPECT_EQ(offered(), "");
}

TEST_F(LkUndoManagerTest, ForgetsATransactionThatFails) {
  auto fail = [] { throw Error("The disk is full."); };
  typeAll("a");
  beginTransaction("Edit");
  // Recorded before the b, so undo reaches it last: the b is already gone when it raises, which
  // leaves "a".
  addUndoRedoFunctions(fail, [] {});
  type('b');
  commit();
  EXPECT_THAT([] { undo(); }, testing::ThrowsMessage<Error>("The disk is full."));
  EXPECT_EQ(text, "a");
  EXPECT_EQ(offered(), "undo ");
  undo();
  EXPECT_EQ(text, "");
  EXPECT_EQ(offered(), "redo ");
}

TEST_F(LkUndoManagerTest, RefusesCallsOutOfTurn) {
  EXPECT_THROW(undo(), Error);
  EXPECT_THROW(redo(), Error);
  EXPECT_THROW(addUndoRedoFunctions([] {}, [] {}), Error);
  typeAll("a");
  beginTransaction("Rotate");
  // "Rotate" is active here, so it is the null function that raises.
  EXPECT_THROW(addUndoRedoFunctions([] {}, nullptr), Error);
  EXPECT_THAT([] { beginTransaction("Crop"); },
              testing::ThrowsMessage<Error>(
                  "LkUndoManager.beginTransaction: the transaction \"Rotate\" is active"));
  EXPECT_THROW(undo(), Error);
  EXPECT_THROW(clearStack(), Error);
  commit();
  EXPECT_EQ(offered(), "undo ");
}

}  // namespace
}  // namespace talvo
