#pragma once

// Decides which local edits of a document remain when the service sends a new value for it.
//
// Three values of each field are compared: the *edit*, made on this device and not known to have
// reached the service; the *old value*, which the service had before; and the *new value*, which it
// has now. The first case that applies says whose value the user sees:
//
//   case                                                      old    new    edit    result
//   1. there is no edit, or it equals the old or new value    Sea    Sky    Sea     Sky
//   2. the edit and the new value are tables                  each of their fields is decided alone
//   3. the service hasn't changed the field                   Sea    Sea    Fjord   Fjord
//   4. the edit deletes parts of a table, and the service     {...}  none   {...}   none
//      has deleted the whole table
//   5. both sides have changed the field: it is in conflict   Sea    Sky    Fjord   Fjord
//
// All settings of a photo's look (`develop`) count as one field.
//
// In cases 3 and 5 the edit remains, to be uploaded. In a conflict, the service's value is recorded
// too. Until the user chooses one of the two, the field stays in conflict, whatever else changes on
// the service, and nothing of the document is uploaded.
//
// Some conflicts are resolved at once, by rules. Above all, the user is never asked about an album
// or a share: the edit wins, unless the service had received it already and somebody has changed
// the field again since.
//
// What this device has uploaded counts as the old value. Otherwise its own edits would look like
// those of another device when the service sends them back. If no response came to an upload, a
// field counts as uploaded only if the new value has it as it was sent.

#include "core/Table.h"

namespace talvo::EditRebase {

/// A document at the time when the service sends a new value for it.
struct Change {
  std::string_view docType;
  Value oldValue;  ///< what the service sent last; absent if it never sent the document
  /// The edits, the service's values of the fields in conflict, and what was uploaded since the old
  /// value. LocalOverlay.h describes the format.
  Table localOverlay;
  Table newValue;
  /// If the new value is the response to an upload: the fields that were uploaded, with their
  /// values.
  Value accepted = {};
};
struct Result {
  Table localOverlay;  ///< without the edits that don't remain
  Table conflict;  ///< the service's value of each field in conflict, to be stored as `_conflict`
};
Result rebase(const Change& change);

/// Returns whether `rebase` would drop edits although the service has sent the same value again.
/// Then `rebase` has to be called: otherwise these edits, which change nothing, would be uploaded
/// for ever. For a document that was deleted on the service, all edits are needless.
bool hasNeedlessEdits(const Table& localOverlay, const Table& serverValue);

}  // namespace talvo::EditRebase
