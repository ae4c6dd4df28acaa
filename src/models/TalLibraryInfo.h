#pragma once

// Libraries as wholes, as tables (TableView.h): what a library is called and who has it, and making
// a new one.

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::TalLibraryInfo {

/// The name is as the host shows it now. The owner renames, invites, removes people and deletes;
/// others can leave.
Ref<HxModel> catalogInfoModel(const std::string& libraryId, const std::string& name);

Ref<HxModel> createCatalogModel();

/// Takes the user off a library of somebody else.
Running<void> leaveP(Ref<Catalog> catalog);
/// Has the lists of the user's libraries fetched, and of those that others share.
void reloadLists(ZuUser& user);

}  // namespace talvo::TalLibraryInfo
