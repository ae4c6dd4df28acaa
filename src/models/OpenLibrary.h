#pragma once

// What both models of a library begin with, that of TalLibraryService.h and that of DwLibrary.h:
// the value alone. While either is open the library is kept in step with the service; and if the
// user has chosen it for that, it takes in what is new on a phone.

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"

namespace talvo {

struct OpenLibrary {
  /// The value's fields:
  ///   catalogName
  ///   hasAnyAssets      also true while photos come from the service
  ///   cantAccessReason  "doesNotExist", "noAccess" or "forceUpdate"; absent while it can be used
  ///   sharedUserCount   how many others have it; absent until the service has told
  Ref<HxModel> model;
  Ref<Catalog> catalog;
};

/// Raises an Error when nobody is signed in.
OpenLibrary openLibrary(const std::string& libraryId);

/// The value's field of this name.
AnyBehavior cantAccessReasonB(const Ref<Catalog>& catalog);
/// Whether the device has no room for what the service sends.
bool isDeviceFull(const Catalog& catalog);

}  // namespace talvo
