#pragma once

// Finds the photos' files again after the app's folders have moved, for example because a phone was
// restored from a backup. Documents contain absolute paths of files in a catalog's "Originals"
// folders (docstore/HxZuDocStorePath.h).

#include <map>
#include <string>

#include "database/LkDatabase.h"

namespace talvo::MovedOriginals {

/// Returns the present folders as a text that can be compared with an earlier one.
std::string folders();

/// Returns the documents with paths that have to be corrected: their new local overlays, by id.
/// `before` is the earlier result of `folders`. A path is only corrected if it was in one of those
/// folders, and if there is a file in the same place of a present one.
std::map<std::string, Table> findIn(LkDatabase& database, std::string_view catalogId,
                                    const std::string& before);
/// Corrects the paths in a table in the same way.
void correct(Table& paths, std::string_view catalogId, const std::string& before);

}  // namespace talvo::MovedOriginals
