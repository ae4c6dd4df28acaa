#pragma once

// There are two kinds of document store. The overlay store (ZuDocStore) is the one in use: beside
// each document it keeps the edits that the service doesn't have yet. The slot store (HxDocStore)
// belongs to another way to sync, which an app can choose: it keeps several versions of a document,
// each in a slot of its own.
//
// Both keep a catalog's documents in the file "database". When the app changes from one kind to the
// other, the file of the first is set aside under another name, with every edit that still waits in
// it; it is taken up again when the app changes back.

#include <cstdint>
#include <string>

namespace talvo {

enum class DocStoreKind : uint8_t { overlay, slots };

/// Called before a store opens its database file: leaves there the file of its own kind, or none.
/// After a crash or a failure at any moment both kinds' documents are still there. Raises an Error
/// when the file can't be read or moved.
void makeRoomForDocStore(DocStoreKind kind, const std::string& path);

}  // namespace talvo
