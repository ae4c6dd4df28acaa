#pragma once

// The format of documents in the slot store.
//
// A document is addressed by its id and a slot, and is written as a table:
//
//   {_id = "4f0a...", _slot = "main", title = "Norway", size = {width = 4000}}
//
// The document is stored in two parts, each as a serialised table under the SHA-1 of its text. The
// *body* has the fields and `_deleted`. The *annotation* has the notes of the device and of the
// sync agents (`_localOnly`, `_merge`, `_serverProvidedMetadata`, `_syncStatus`). The hash of the
// body is the hash of the document. Stored files and peers rely on all of this.

#include <string>

#include "core/Table.h"

namespace talvo {

class LkDatabaseSchema;

namespace DocumentFormat {

struct Address {
  std::string id;
  std::string slot;
};
/// Returns the document's id and slot. Raises an Error, which names the operation, if either is
/// missing or empty.
Address addressOf(std::string_view operation, const Table& document);

/// Returns a key that identifies one slot of one document.
std::string keyOf(std::string_view id, std::string_view slot);

struct Part {
  std::string hash;
  std::string archive;
};

/// A document that has been checked and can be stored.
struct Prepared {
  Address address;
  // The version that the writer expects in the slot; absent if any will do. The counter ":new:"
  // expects an empty slot.
  Value expectedHash;
  Value expectedChangeCounter;
  Part body;
  Part annotation;
};

/// Checks a document and converts it for storage. Raises an Error for a document that breaks a
/// rule. The message names the operation only if `_id` or `_slot` is missing.
Prepared prepare(std::string_view operation, const Table& document);

/// Returns the document; if it is deleted, only its notes.
Table withoutFieldsIfDeleted(const Table& document);

/// Restores a document from its stored parts. Raises an Error for parts that can't be parsed.
Table read(std::string_view id, std::string_view slot, int64_t changeCounter,
           std::string_view bodyHash, std::string_view body, std::string_view annotation);
/// Returns the document that readers get for an empty slot.
Table emptyDocument(std::string_view id, std::string_view slot);

/// The tables of the database.
LkDatabaseSchema schema();

}  // namespace DocumentFormat

}  // namespace talvo
