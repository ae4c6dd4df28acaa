#pragma once

// Opens the database file of an overlay store. ZuDocStoreImp.h describes its contents.
//
// A damaged file is replaced. The new one gets all documents that can still be read, with the edits
// that the service doesn't have yet. It doesn't get the local state: without a position in the
// service's list of changes, the next sync brings all other documents. The damaged file is kept
// beside it, as "unreadable database".
//
// A file also counts as damaged if a backup was copied over its folder while newer files stayed
// there. This is how that is noticed: the folder contains a mark, an empty file
// "database-start-..." that gets a new name at each start. The file "database-start" contains the
// name of the latest mark. After such a copy there are two marks, and it names the older one.

#include <string>

#include "database/LkDatabase.h"

namespace talvo::OverlayDatabase {

/// Opens the documents of a catalog or a user, and creates them if there are none. `path` may also
/// begin with ":memory:" or ":temp:". Raises an Error if that fails.
Ref<LkDatabase> open(const std::string& path);

/// Call this when a request has found damage. A large file isn't read completely each time it is
/// opened, so this is how the next `open` learns that it has to be replaced.
void reportDamage(const std::string& path);

/// In the local state: whether the originals on this device have to be compared with the documents,
/// because some may belong to documents that were lost. True at first in each new database, also in
/// one that replaces a damaged one. Afterwards this is a list of the files that no document knows,
/// and finally false.
inline constexpr const char* kUnknownOriginals = "unknownOriginals";
/// The first value of `kUnknownOriginals` in the database of an earlier version of the app. The
/// app's folders may have moved, so photos may have lost their originals. But no document was lost:
/// an original that none knows is that of a deleted photo.
inline constexpr const char* kOnlyMoved = "only moved";

}  // namespace talvo::OverlayDatabase
