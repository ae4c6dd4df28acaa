#pragma once

// Whether the app has work that should go on while it is in the background.

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::TalZuBackground {

/// The value's fields:
///   running            whether photos are being imported, uploaded or downloaded
///   unfinishedMessage  what to tell the user if this work is interrupted
///   disableIdleTimer   whether the device should stay awake
/// On a cellular network, these are false or absent if the user has forbidden to use it.
Ref<HxModel> makeBackgroundModel(Catalog& catalog);

Behavior<bool> isImportingB();

}  // namespace talvo::TalZuBackground
