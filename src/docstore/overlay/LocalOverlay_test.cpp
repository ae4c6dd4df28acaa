#include "docstore/overlay/LocalOverlay.h"

#include "testing/Documents.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using LocalOverlay::Marks;
using LocalOverlay::Rebased;

struct LocalOverlayTest : sim::Simulated {};

TEST_F(LocalOverlayTest, MergesOverlays) {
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
    EXPECT_TRUE(LocalOverlay::areEqual(target, tableOf(targetText)));
    EXPECT_TRUE(LocalOverlay::areEqual(overlay, tableOf(overlayText)));
  }
  EXPECT_THAT(device.printed(), testing::Contains(testing::HasSubstr("with a table")));
}

// What becomes of a local edit when the service's value arrives.
TEST_F(LocalOverlayTest, KeepsEveryEditThatStillSaysSomething) {
  const struct {
    const char* base;
    const char* local;
    const char* server;
    const char* edits;
    const char* conflict;
    const char* earlierConflict = "{}";
    const char* uploaded = "{}";
  } cases[] = {
      // The service has taken the edit over, or the edit changes nothing.
      {"{a = 1}", "{a = 2}", "{a = 2}", "{}", "{}"},
      {"{a = 1}", "{a = 1}", "{a = 3}", "{}", "{}"},
      {"{a = 1}", "{a = {_delete = true}}", "{}", "{}", "{}"},
      {"{a = {b = 1}}", "{a = {b = {_delete = true}}}", "{}", "{}", "{}"},
      {"{}", "{a = {_replace = true, b = 1}}", "{a = {b = 1}}", "{}", "{}"},
      // The service changed something else.
      {"{a = 1}", "{a = 2}", "{a = 1, b = 1}", "{a = 2,}", "{}"},
      {"{a = {b = 1}}", "{a = {_delete = true}}", "{a = {b = 1}, c = 1}",
       "{a = {_delete = true,},}", "{}"},
      {"{a = {b = 1}}", "{a = {_replace = true, c = 1}}", "{a = {b = 1}, c = 1}",
       "{a = {_replace = true,c = 1,},}", "{}"},
      {"{a = {b = 1}}", "{a = 2}", "{a = {b = 1}, c = 1}", "{a = 2,}", "{}"},
      {"{a = {b = 1, c = 1}}", "{a = {b = 2}}", "{a = {b = 1, c = 2}}", "{a = {b = 2,},}", "{}"},
      // The service changed the same field.
      {"{a = 1}", "{a = 2}", "{a = 3}", "{a = 2,}", "{a = 3,}"},
      {"{a = 1}", "{a = 2}", "{}", "{a = 2,}", "{a = {_deleted = true,},}"},
      {"{a = {b = 1}}", "{a = {b = 2}}", "{a = {b = 3}}", "{a = {b = 2,},}", "{a = {b = 3,},}"},
      {"{a = {b = 1}}", "{a = {_replace = true, c = 3}}", "{a = {b = 4}}",
       "{a = {_replace = true,c = 3,},}", "{a = {b = 4,},}"},
      {"{a = 3}", "{a = 2}", "{a = 3, b = 1}", "{a = 2,}", "{a = 3,}", "{a = 3}"},
      // The edit was uploaded already.
      {"{a = 1}", "{a = 2}", "{a = 4}", "{}", "{}", "{}", "{a = 2}"},
      {"{a = 1}", "{a = 3}", "{a = 2}", "{a = 3,}", "{}", "{}", "{a = 2}"},
      // Notes, and coordinates that the service has rounded.
      {"{}", "{_localOnly = {}}", "{a = 1}", "{_localOnly = {},}", "{}"},
      {"{_serverProvidedMetadata = 1}", "{_serverProvidedMetadata = 2}",
       "{_serverProvidedMetadata = 3}", "{}", "{}"},
      {"{latitude = 1}", "{latitude = 2}", "{latitude = 2.000001}", "{}", "{}"},
      {"{latitude = 1}", "{latitude = 2}", "{latitude = 2.00001}", "{latitude = 2,}",
       "{latitude = 2.00001,}"},
      {"{altitude = 1}", "{altitude = 2}", "{altitude = 2.1}", "{}", "{}"},
  };
  for (auto& it : cases) {
    Rebased rebased =
        LocalOverlay::rebaseLocalOverlay({tableOf(it.base), tableOf(it.local), tableOf(it.server),
                                          tableOf(it.earlierConflict), tableOf(it.uploaded)});
    EXPECT_EQ(onOneLine(rebased.local), it.edits) << it.local << " on " << it.server;
    EXPECT_EQ(onOneLine(rebased.conflict), it.conflict) << it.local << " on " << it.server;
  }
}

// Edits of an album that were sent without a response.
TEST_F(LocalOverlayTest, DropsWhatALaterChoiceHasOvertaken) {
  const struct {
    const char* base;
    const char* sent;  // one after the other
    const char* local;
    const char* server;
    const char* left;
    const char* docType = "album";
  } cases[] = {
      {"{n = 1}", "{{n = 2}}", "{n = 2}", "{n = 3}", "{}"},
      {"{n = 1}", "{{n = 2}}", "{n = 2}", "{n = 3}", "{n = 2,}", "asset"},
      {"{c = {i = 1}}", "{{c = {_delete = true}}}", "{c = {_delete = true}}", "{c = {i = 2}}",
       "{}"},
      {"{c = {i = 1}}", "{{c = {i = 2}}}", "{c = {i = 2}}", "{}", "{}"},
      // No edit arrived, or only the first one, or the user has edited the album again since.
      {"{n = 1, u = 1}", "{{n = 2}}", "{n = 2}", "{n = 1, u = 2}", "{n = 2,}"},
      {"{n = 1}", "{{n = 2}, {n = 3}}", "{n = 3}", "{n = 2}", "{n = 3,}"},
      {"{n = 1}", "{{n = 2}}", "{n = 4}", "{n = 3}", "{n = 4,}"},
      // Somebody else has changed a setting back, or this device has.
      {"{on = 1, updated = 1}", "{{on = 2}}", "{on = 2}", "{on = 1, updated = 3}", "{}", "space"},
      {"{on = 1, updated = 1}", "{{on = 2}, {on = 1}}", "{on = 2}", "{on = 1, updated = 3}",
       "{on = 2,}", "space"},
  };
  for (const auto& it : cases) {
    Table base = tableOf(it.base), local = tableOf(it.local);
    const Table sent = tableOf(it.sent), server = tableOf(it.server);
    for (const Value& each : sent.items())
      base = LocalOverlay::baseAfter(base, each.table(), server);
    LocalOverlay::dropSupersededEdits(it.docType, local, sent, base, server);
    EXPECT_EQ(onOneLine(local), it.left) << it.sent << " on " << it.server;
  }
}

TEST_F(LocalOverlayTest, SettlesWhatNobodyHasToDecide) {
  const struct {
    const char* local;
    const char* conflict;
    const char* settledLocal;  // null when it stays
    const char* settledConflict;
    const char* docType = "asset";
  } cases[] = {
      {"{_zuCentralRevisionId = 1}", "{_zuCentralRevisionId = 2}", nullptr, "{}"},
      {"{changedAtTime = 1}", "{changedAtTime = 2}", nullptr, "{}"},
      {"{favorites = 1}", "{favorites = 2}", nullptr, "{}"},
      {"{changedAtTime = 1, favorites = 1}", "{changedAtTime = 2, favorites = 2}", nullptr,
       "{changedAtTime = 2,favorites = 2,}"},
      {"{name = 1, cover = 1}", "{name = 2, cover = 2}", nullptr, "{}", "album"},
      {"{name = 1, cover = {_id = {_delete = true}}}", "{cover = {_id = 2}}", "{name = 1,}", "{}",
       "album"},
      {"{download = true}", "{download = false}", nullptr, "{}", "space"},
      {"{name = 1}", "{name = 2}", nullptr, "{name = 2,}"},
      {R"({eventName = "a", eventTimestamp = "2020-01-01T10:00:00"})",
       R"({eventName = "b", eventTimestamp = "2020-01-01T10:00:00"})", nullptr, "{}"},
      {R"({eventName = "a", eventTimestamp = "2020-01-01T10:00:00"})",
       R"({eventName = "b", eventTimestamp = "2020-01-01T10:00:01", title = 1})",
       R"({eventName = "b",eventTimestamp = "2020-01-01T10:00:01",})", "{title = 1,}"},
  };
  for (auto& it : cases) {
    Rebased rebased{tableOf(it.local), tableOf(it.conflict)};
    LocalOverlay::resolveConflictsByRule(it.docType, rebased);
    EXPECT_EQ(onOneLine(rebased.local),
              it.settledLocal ? it.settledLocal : onOneLine(tableOf(it.local)));
    EXPECT_EQ(onOneLine(rebased.conflict), it.settledConflict);
  }
}

}  // namespace
}  // namespace talvo
