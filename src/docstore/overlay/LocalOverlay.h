#pragma once

// The local edits of a document in the overlay store, and how they are merged with the values that
// the service sends. All functions are pure: they never change a table that they are given.
//
// A *local overlay* says how a document differs from the service's value:
//
//   {title = "Fjord", rating = {_delete = true}, develop = {_replace = true, contrast = 3}}
//
// A plain value replaces the service's value, and a table is merged into the service's table key by
// key. Marks change that: `_delete` removes the key, `_replace` replaces the whole table, and
// `_deleted` at the top level deletes the document. Other top-level keys that begin with "_" are
// notes of this device and of the sync agents. All remaining top-level keys are edits that the
// service doesn't have yet.

#include "core/Table.h"

namespace talvo::LocalOverlay {

enum class Marks : uint8_t {
  apply,  ///< to read a document: carries out the marks
  keep,   ///< to merge two overlays: the marks stay, to be applied to the service's value later
};
/// Returns the target with the overlay merged into it.
Table mergeOverlay(const Table& target, const Table& overlay, Marks marks);
/// Returns the overlay without its `_replace` marks, as the upload of edits needs it.
Table withoutReplaceMarks(const Table& overlay);

/// Marks an overlay as "uploaded" if it has no edits that the service lacks; else removes the mark.
void updateUploadStatus(Table& localOverlay);
/// Returns what is left of an overlay when its edits are discarded: notes of the device.
Table withoutEdits(const Table& localOverlay);

/// Returns the base for the next merge, after an upload whose response was lost (see
/// `Sides::base`). Each field that the service now has as it was sent is taken from the service;
/// all others stay as in `base`. Otherwise the merge would take this device's own edit for an edit
/// of another device.
Table baseAfter(const Table& base, const Table& sent, const Table& server);
/// Removes edits from the local overlay of an album or a share if they were sent without a response
/// and somebody else has changed the same fields on the service since. In these documents the
/// latest edit wins, and nothing is sent before the service's latest values have arrived. `base` is
/// the result of `baseAfter`.
void dropSupersededEdits(std::string_view docType, Table& localOverlay, const Table& unanswered,
                         const Table& base, const Table& server);

/// The versions of a document, or of one of its fields, that are compared in a merge. Any may be
/// absent.
struct Sides {
  Value base;      ///< the service's previous value
  Value local;     ///< the local overlay
  Value server;    ///< the service's new value
  Value conflict;  ///< the service's values that were in conflict so far
  Value uploaded;  ///< what was uploaded since the previous value; it replaces `base`
};
struct Rebased {
  Table local;     ///< the edits that the service doesn't have yet
  Table conflict;  ///< the service's values where it changed the same fields in another way
};
/// Adapts the local overlay to the service's new value. An edit is dropped if it now says the same
/// as the service, or the same as the previous value. Any other edit stays, with or without a
/// conflict.
Rebased rebaseLocalOverlay(const Sides& sides);
/// Returns whether the overlay has edits that would change nothing on the service, given that the
/// service has sent the same value again. Such edits would be sent for ever. For a document that is
/// deleted on the service, all edits are needless.
bool hasNeedlessEdits(const Table& localOverlay, const Table& server);
/// Removes the conflicts that are decided by a rule, not by the user.
void resolveConflictsByRule(std::string_view docType, Rebased& rebased);

/// Returns whether two values are equal, at any depth that can be stored.
bool areEqual(const Value& a, const Value& b);

}  // namespace talvo::LocalOverlay
