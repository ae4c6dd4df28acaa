#pragma once

// The activity feed of a library, with a sentence for each item, and the badge with the number of
// new items.

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::TalActivityModel {

/// The value's fields:
///   refreshing      true during the sync that opening or refreshing the feed starts
///   activityData    a list of rows, the latest first: `title`, which is HTML, `timestamp`, `type`,
///                   `id`, `users`, `yourPhotos`, `album`, `comment`, `commentId`, up to four
///                   `thumbnailIds`, and how to open it: `openInGrid` or `oneUpInCaptionMode`
///   showEmptyState  true as soon as it is certain that there are no items
///   listHash        changes with the rows
Ref<HxModel> makeActivityViewModel(const Ref<Catalog>& catalog);

/// Returns the badge's model. Its value is the number of new items as text; absent if there are
/// none.
Ref<HxModel> makeActivityBadgeModel(const Ref<Catalog>& catalog);

}  // namespace talvo::TalActivityModel
