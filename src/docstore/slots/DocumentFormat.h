#pragma once

// Documents as the slot store takes, keeps and gives them.
//
// A document is addressed by its id and a slot, and is written as a table:
//
//   {_id = "4f0a...", _slot = "main", title = "Norway", size = {width = 4000}}
//
// It is kept in two parts, each as an archived table under the SHA-1 of its text: the *body*, which
// is its fields and `_deleted`; and the *annotation*, which is the device's and the sync agents'
// notes (`_localOnly`, `_merge`, `_serverProvidedMetadata`, `_syncStatus`). The body's hash is the
// document's. Stored files and peers rely on all of this.

#include <string>

#include "core/Table.h"

namespace talvo {

class LkDatabaseSchema;

namespace DocumentFormat {

struct Address {
  std::string id;
  std::string slot;
};
/// Raises an Error, which names the operation, for a table without a proper `_id` and `_slot`.
Address addressOf(std::string_view operation, const Table& document);

/// One text that tells a slot of a document from every other.
std::string keyOf(std::string_view id, std::string_view slot);

struct Part {
  std::string hash;
  std::string archive;
};

/// A document that may be stored.
struct Prepared {
  Address address;
  // What the writer expects to be stored there; absent when it doesn't care. ":new:" as counter
  // expects nothing.
  Value expectedHash;
  Value expectedChangeCounter;
  Part body;
  Part annotation;
};

/// Raises an Error for a document that breaks a rule; most name the operation that wants to write.
Prepared prepare(std::string_view operation, const Table& document);

/// A deleted document has nothing but notes.
Table withoutFieldsIfDeleted(const Table& document);

/// The document as readers get it. Raises an Error for parts that can't be read.
Table read(std::string_view id, std::string_view slot, int64_t changeCounter,
           std::string_view bodyHash, std::string_view body, std::string_view annotation);
/// What readers get for a slot that holds nothing.
Table emptyDocument(std::string_view id, std::string_view slot);

/// The tables of the database.
LkDatabaseSchema schema();

}  // namespace DocumentFormat

}  // namespace talvo
