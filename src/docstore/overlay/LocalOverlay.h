#pragma once

// The local edits of a document in the overlay store, and how they go together with what the
// service sends. All functions are pure: no table that they are given changes.
//
// A *local overlay* says how a document differs from the service's value:
//
//   {title = "Fjord", rating = {_delete = true}, develop = {_replace = true, contrast = 3}}
//
// A plain value takes the place of the one below it, a table is merged into it key by key. Marks
// change that: `_delete` removes the key, `_replace` puts the table in the place of the one below,
// and `_deleted` at the top deletes the document. Other keys that begin with "_" at the top are
// notes of the device and the sync agents; everything else there is an edit that the service
// doesn't have yet.

#include "core/Table.h"

namespace talvo::LocalOverlay {

enum class Marks : uint8_t {
  apply,  ///< to read a document: what is marked as deleted isn't there
  keep,   ///< to add an edit to others: the marks still have to be applied to the service's value
};
/// The target as the overlay changes it.
Table mergeOverlay(const Table& target, const Table& overlay, Marks marks);
/// The overlay without `_replace`, as the upload of edits reads it.
Table withoutReplaceMarks(const Table& overlay);

/// Notes in an overlay whether everything in it is known to the service.
void noteUploadStatus(Table& localOverlay);
/// What is left of an overlay when its edits are given up.
Table withoutEdits(const Table& localOverlay);

/// What the service had, but what it has now wherever that is what it was sent: the device's own
/// edit doesn't come back as somebody else's when its answer was lost.
Table baseAfter(const Table& base, const Table& sent, const Table& server);
/// Takes out of an album's or a share's local overlay what was sent without an answer, wherever the
/// service has got something else since: of these the latest edit counts, and nothing is sent
/// before the service's latest values are here. `base` is what `baseAfter` gives.
void dropOvertakenEdits(std::string_view docType, Table& localOverlay, const Table& unanswered,
                        const Table& base, const Table& server);

/// A document, or a field of it, as each side has it; any may be absent.
struct Sides {
  Value base;      ///< what the service had last
  Value local;     ///< the local overlay
  Value server;    ///< what the service has now
  Value conflict;  ///< what was in conflict so far
  Value uploaded;  ///< what the service was sent since; it counts in place of the base
};
struct Rebased {
  Table local;     ///< the edits that the service doesn't have yet
  Table conflict;  ///< the service's values where it changed the same fields in another way
};
/// The local overlay for the service's new value. Where the service has taken up an edit, or has
/// what the edit was made on, nothing is left of it; any other edit stays, with or without
/// conflict.
Rebased rebaseLocalOverlay(const Sides& sides);
/// Whether an edit waits that changes nothing on the service, which has sent the same value again:
/// the edit would else be sent for ever. Nothing changes a document that is deleted there.
bool hasNeedlessEdits(const Table& localOverlay, const Table& server);
/// Takes out the conflicts that nobody has to decide.
void settleConflicts(std::string_view docType, Rebased& rebased);

/// Whether two values are the same at any depth that can be stored.
bool areEqual(const Value& a, const Value& b);

}  // namespace talvo::LocalOverlay
