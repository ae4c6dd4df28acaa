#pragma once

// Who has a catalog: its owner, its members, and those who are invited.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatUsers {

/// A list of records, the owner first: `_id`, `email`, `full_name`, `role` and so on. Absent until
/// the service has told.
Behavior<Value> catalogUsersB(ZuCatalogServiceImp& catalog);

}  // namespace talvo::ZuCatUsers
