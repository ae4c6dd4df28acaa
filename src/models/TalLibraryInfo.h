#pragma once

// Screens for a library as a whole: its name and its users, and creating a new library. Their
// models' values are tables (TableView.h).

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::TalLibraryInfo {

/// The screen of an existing library. `name` is the name that the host shows now. The owner can
/// rename and delete the library, and invite and remove people. Others can leave it.
Ref<HxModel> catalogInfoModel(const std::string& libraryId, const std::string& name);

Ref<HxModel> createCatalogModel();

/// Removes the user from a library that belongs to somebody else, like `ZuCatUsers::removeUserP`.
Running<void> leaveP(Catalog& catalog);
/// Requests the lists of the user's own and shared libraries again.
void reloadLists(ZuUser& user);

}  // namespace talvo::TalLibraryInfo
