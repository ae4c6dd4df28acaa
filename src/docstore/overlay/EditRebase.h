#pragma once

// Decides which local edits of a document remain when the service sends a new value for it.
//
// Three values of each field are compared: the *edit*, which was made on this device and hasn't
// been uploaded; the *old value*, which the service had before; and the *new value*, which it has
// now. The first case that applies says whose value stays:
//
//   case                                                        the value that stays
//   there is no edit, or it equals the old or the new value     the service's
//   the edit and the new value are tables                       decided for each field in them
//   the old and the new value are equal                         the edit; it is uploaded later
//   the edit only deletes what the service has deleted, too     the service's
//   all others: both sides have changed the field               the edit, in conflict
//
// While a field is in conflict, the service's value of it is recorded, too, and nothing of the
// document is uploaded, until the user chooses one of the two. Some conflicts are resolved at once,
// by rules. For example, the latest edit of an album wins.
//
// What this device has uploaded belongs to the old value, even if no response came. Otherwise its
// own edits, when the service sends them back, would look like those of another device.

#include "core/Table.h"

namespace talvo::EditRebase {

/// A document at the time when the service sends a new value for it.
struct Change {
  std::string_view docType;
  Value oldValue;      ///< what the service sent last; absent if it never sent the document
  Table localOverlay;  ///< the edits (see LocalOverlay.h), with notes of what was uploaded
  Table newValue;
  /// The fields that the service has accepted, if the new value is the response to an upload.
  Value accepted = {};
};
struct Result {
  Table localOverlay;  ///< the edits that remain, and the notes
  Table conflict;      ///< the service's value of each field in conflict
};
/// Returns what remains of the local overlay.
Result rebase(const Change& change);

/// Returns whether the overlay has edits that would change nothing on the service, given that the
/// service has sent the same value again. Such edits would be uploaded for ever. For a document
/// that is deleted on the service, all edits are needless.
bool hasNeedlessEdits(const Table& localOverlay, const Table& serverValue);

}  // namespace talvo::EditRebase
