#pragma once

// The feed of a catalog: photos that its other users have recently added, liked, commented on or
// put into albums, latest first. HxActivity.h describes the items. They are computed on a worker.

#include "catalog/ZuCatalogService.h"

namespace talvo {

class ModuleRegistry;

namespace ZuCatActivity {

/// The items of the feed, as a list; unknown until they have been computed. The feed leaves out
/// older days, so that it has at most about `limit` events of each type. All callers share one
/// feed, which uses the limit of the first call.
Behavior<Table> activityB(Catalog& catalog, int limit = 300);

/// The `bookmark` of the latest item that the user has seen. All devices of the user share it.
Running<void> setActivityBookmarkP(Catalog& catalog, std::string_view bookmark);
Behavior<Value> activityBookmarkB(Catalog& catalog);

void addWorkerTo(ModuleRegistry& registry);

}  // namespace ZuCatActivity

}  // namespace talvo
