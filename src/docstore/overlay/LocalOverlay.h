#pragma once

// The local edits of a document in the overlay store. EditRebase.h decides which of them remain
// when the service sends a new value.
//
// A *local overlay* says how a document differs from the service's value:
//
//   {title = "Fjord", rating = {_delete = true}, develop = {_replace = true, contrast = 3}}
//
// A plain value replaces the service's value, and a table is merged into the service's table key by
// key. Marks change that: `_delete` removes the key, `_replace` replaces the whole table, and
// `_deleted` at the top level deletes the document. Other top-level keys that begin with "_" are
// notes of this device: `_conflict` has the service's values of the fields in conflict, and
// `_localOnly` has, among other things, what was uploaded since the service last sent the document.
// All remaining top-level keys are edits. An edit stays until the service sends a value that has
// it, even if it was uploaded before. If there are no edits, `_zuMetadataUploadStatus` is
// "uploaded".

#include "docstore/SpecialKeys.h"

namespace talvo::LocalOverlay {

enum class Marks : uint8_t {
  apply,  ///< to read a document: carries out the marks
  keep,   ///< to merge two overlays: the marks stay, to be applied to the service's value later
};
/// Returns the target with the overlay merged into it.
Table mergeOverlay(const Table& target, const Table& overlay, Marks marks);
/// Returns the overlay without its `_replace` marks, as the upload of edits needs it.
Table withoutReplaceMarks(const Table& overlay);

/// Sets the upload status of an overlay to "uploaded" if it has no edits; else removes the status.
void updateUploadStatus(Table& localOverlay);
/// Returns what is left of an overlay when its edits are discarded: the notes of the device, except
/// `_conflict`.
Table withoutEdits(const Table& localOverlay);

/// Returns whether the value replaces a whole table, instead of being merged into it.
bool isReplacement(const Value& value);

/// Returns whether two values are equal, at any depth that can be stored.
bool areEqual(const Value& a, const Value& b);

}  // namespace talvo::LocalOverlay
