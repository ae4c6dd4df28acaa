/*
 * Makes one change of each sort, a new value, a removal and an added field, and checks that the
 * record changes when they are applied and not before.
 */
#include "extras/HxImport_overlay.h"

#include "testing/Documents.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

struct HxImportOverlayTest : sim::Simulated {};

TEST_F(HxImportOverlayTest, ChangesARecordOnlyOnceItIsApplied) {
  const Table item{{"caption", "Norway"}, {"eventName", "trip"}};
  HxImport::Overlay changed = HxImport::makeOverlay(item);
  changed.set("caption", "Sweden");
  changed.set("eventName", {});
  changed.set("isFavorite", true);
  EXPECT_EQ(changed["caption"], "Sweden");
  EXPECT_TRUE(changed["eventName"].isAbsent());
  // Reading through the overlay hides the mark, while changes() shows it.
  EXPECT_EQ(changed.changes()["eventName"].toText(), "Nil Sentinel");
  EXPECT_EQ(onOneLine(item), "{caption = \"Norway\",eventName = \"trip\",}");

  HxImport::simpleApplyOverlay(item, changed);
  // The mark has removed eventName and isn't itself stored in the item.
  EXPECT_EQ(onOneLine(item), "{caption = \"Sweden\",isFavorite = true,}");
}

}  // namespace
}  // namespace talvo
