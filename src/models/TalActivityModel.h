#pragma once

// What the people of a library did lately, in sentences; and the badge that counts what is new.

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::TalActivityModel {

/// The value's fields:
///   refreshing      while the library syncs because somebody looks
///   activityData    a list of rows, the latest first: `title`, which is HTML, `timestamp`, `type`,
///                   `id`, `users`, `yourPhotos`, `album`, `comment`, `commentId`, up to four
///                   `thumbnailIds`, and how to open it: `openInGrid` or `oneUpInCaptionMode`
///   showEmptyState  once it is sure that there is nothing
///   listHash        changes with the rows
Ref<HxModel> makeActivityViewModel(const Ref<Catalog>& catalog);

/// Its value is the number of new items as text; absent for none.
Ref<HxModel> makeActivityBadgeModel(const Ref<Catalog>& catalog);

}  // namespace talvo::TalActivityModel
