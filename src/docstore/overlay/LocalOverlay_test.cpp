/*
 * Checks how two overlays are merged, by running one table of cases through `mergeOverlay` in both
 * modes, comparing the results as text, and then making sure that neither input was changed.
 */
#include "docstore/overlay/LocalOverlay.h"

#include "testing/Documents.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using LocalOverlay::Marks;

struct LocalOverlayTest : sim::Simulated {};

TEST_F(LocalOverlayTest, MergesOverlays) {
  // In the second case, `apply` carries out both deletions and leaves only `d` in `b`, while
  // `keep` still has both `_delete` marks beside it, for a later merge.
  const struct {
    const char* target;
    const char* overlay;
    const char* read;      // with the marks applied
    const char* overlaid;  // with the marks kept; null when it is the same
  } cases[] = {
      {"{stuff = {foo = 42}}", "{stuff = {bar = 94}, n = 0}",
       "{n = 0,stuff = {bar = 94,foo = 42,},}", nullptr},
      {"{a = 1, b = {c = 1, d = 2}}", "{a = {_delete = true}, b = {c = {_delete = true}}}",
       "{b = {d = 2,},}", "{a = {_delete = true,},b = {c = {_delete = true,},d = 2,},}"},
      {"{a = {_delete = true}}", "{a = {b = 1}}", "{a = {b = 1,},}", nullptr},
      {"{a = {b = 1}}", "{a = {_replace = true, c = 2, d = {_delete = true}}}",
       "{a = {_replace = true,c = 2,},}", nullptr},
      {"{a = 1}", "{_replace = true, b = 2}", "{_replace = true,b = 2,}", nullptr},
      {"{a = 1, links = {x = 1}, _localOnly = {p = 1}}", "{_deleted = true, b = 2}",
       "{_deleted = true,_localOnly = {p = 1,},links = {x = 1,},}", nullptr},
      {"{_deleted = true}", "{_deleted = {_delete = true}}", "{}", nullptr},
      {"{a = 1}", "{a = {b = 2}}", "{a = {b = 2,},}", nullptr},
  };
  for (auto& [targetText, overlayText, read, overlaid] : cases) {
    Table target = tableOf(targetText), overlay = tableOf(overlayText);
    EXPECT_EQ(onOneLine(LocalOverlay::mergeOverlay(target, overlay, Marks::apply)), read);
    EXPECT_EQ(onOneLine(LocalOverlay::mergeOverlay(target, overlay, Marks::keep)),
              overlaid ? overlaid : read);
    // The inputs are compared with freshly parsed ones, because a merge that wrote into a
    // sub-table of its arguments would still return the right result.
    EXPECT_TRUE(LocalOverlay::areEqual(target, tableOf(targetText)));
    EXPECT_TRUE(LocalOverlay::areEqual(overlay, tableOf(overlayText)));
  }
  // One matching line in the log is enough, whichever case caused it.
  EXPECT_THAT(device.printed(), testing::Contains(testing::HasSubstr("with a table")));
}

}  // namespace
}  // namespace talvo
