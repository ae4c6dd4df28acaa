#pragma once

// There are two kinds of document store. The overlay store (ZuDocStore) is the one in use: beside
// each document it keeps the edits that the service doesn't have yet. The slot store (HxDocStore)
// belongs to another way to sync, which an app can choose: it keeps several versions of a document,
// each in a slot of its own.
//
// Both kinds keep a catalog's documents in the file "database". When the app changes to the other
// kind, the old file is renamed and kept, with every edit that the service doesn't have yet. When
// the app changes back, this file is used again.

#include <cstdint>
#include <string>

namespace talvo {

enum class DocStoreKind : uint8_t { overlay, slots };

/// Prepares the path of a database file for a store of this kind, which opens it next. A file of
/// the other kind is renamed, and an earlier file of this kind gets its name back. A crash or a
/// failure at any moment loses no documents of either kind. Raises an Error if a file can't be read
/// or moved.
void prepareDocStorePath(DocStoreKind kind, const std::string& path);

}  // namespace talvo
