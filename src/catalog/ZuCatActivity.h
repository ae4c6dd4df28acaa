#pragma once

// What the other people of a catalog did lately: photos that they added, liked, commented on or put
// into albums, the latest first. HxActivity.h describes the items. All of it is worked out on a
// worker of its own.

#include "catalog/ZuCatalogService.h"

namespace talvo {

class ModuleRegistry;

namespace ZuCatActivity {

/// A list; unknown at first. The limit says how far back it goes: to the day of the event of that
/// number, of the kind that has most. All who ask share one feed, with the limit of the first.
Behavior<Table> activityB(Catalog& catalog, int limit = 300);

/// Up to which item's `bookmark` the user has seen it, on any device.
Running<void> setActivityBookmarkP(Catalog& catalog, std::string_view bookmark);
Behavior<Value> activityBookmarkB(Catalog& catalog);

void addWorkerTo(ModuleRegistry& registry);

}  // namespace ZuCatActivity

}  // namespace talvo
