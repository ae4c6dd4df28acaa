#pragma once

// Whether the app has work that should go on while it is in the background.

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::TalZuBackground {

/// The value's fields:
///   running            whether anything is imported, sent or fetched
///   unfinishedMessage  what to tell the user when that is cut off
///   disableIdleTimer   the device shouldn't go to sleep
Ref<HxModel> makeBackgroundModel(Catalog& catalog);

Behavior<bool> isImportingB();

}  // namespace talvo::TalZuBackground
