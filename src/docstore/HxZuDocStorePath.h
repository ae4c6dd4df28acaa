#pragma once

// Each catalog has one folder on the device, "Catalog.zucat" in the app's documents folder. In it
// lie its documents ("database"), their index ("index") and its data cache ("previewCache").

#include <string>

#include "core/HxArguments_uuid.h"

namespace talvo::HxZuDocStorePath {

/// Where the folder is, or would be.
std::string folderOf(Uuid catalogId);
/// The same, made where it is missing. Raises an Error when that fails.
std::string dirPathForCatalogId(Uuid catalogId);

}  // namespace talvo::HxZuDocStorePath
