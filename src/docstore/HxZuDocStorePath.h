#pragma once

// Each catalog or user has one folder on the device: "ID/Catalog.zucat" in the app's documents
// folder. It contains the documents ("database"), their index ("index") and the data cache
// ("previewCache").

#include <string>
#include <vector>

#include "core/HxArguments_uuid.h"

namespace talvo::HxZuDocStorePath {

/// Returns the path of the folder, whether it exists or not.
std::string folderOf(Uuid catalogId);
/// Returns the path of the folder, and creates the folder if it is missing. Raises an Error if that
/// fails.
std::string dirPathForCatalogId(Uuid catalogId);
/// Returns the ids of all catalogs and users that have a folder on this device. Raises an Error if
/// the disk fails.
std::vector<std::string> storedIds();

}  // namespace talvo::HxZuDocStorePath
