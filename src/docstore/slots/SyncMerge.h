#pragma once

// How a document that was changed here and at a sync peer becomes one again. All functions are
// pure; HxSyncAgent.h says what they are for.
//
// Both sides are compared with the *agreed* value, the last one that they are known to have shared.
// What only one side changed is taken from it. Where both changed a field differently, the value
// here stays, and the peer's is recorded in the document:
//
//   {x = 46, _syncStatus = {zu = {timestamp = 2, conflicts = {x = 45}}}}
//
// While such a record says anything else than the document, nothing of the document is sent. It
// ends when either side takes the other's value. Who deletes a document here needs no consent.

#include <optional>
#include <string>

#include "core/Table.h"

namespace talvo::SyncMerge {

/// What the agent has noted in a document.
Table statusOf(const Table& document, std::string_view agent);
/// An overlay for "main" that changes these notes.
Table statusOverlay(const Value& docId, std::string_view agent, const Table& change);

/// What is agreed on once the peer's new value shows that it has what was sent, although its answer
/// never came.
Table agreedAfter(const Table& incoming, const Table& sent, const Table& agreed);

struct Merged {
  Table main;
  Table agreed;
};
/// Takes in what the peer has now. An empty document stands for one that isn't there.
Merged merge(std::string_view agent, const Table& incoming, const Table& main, const Table& agreed);

/// Whether a document may be sent: it has no conflict, or none is left.
bool isSettled(const Table& main, std::string_view agent);

/// What the peer is told of a document; nothing when it has all fields as they are. It is an
/// overlay over what was agreed, or the whole of a new document, with
///   `_timestamp`               the peer's stamp of the version that was changed, or ":new:"
///   `_fullDocValue`            all fields, and what the peer itself provided
///   `_previouslyAgreedValue`   unless the document is new
std::optional<Table> updateFor(std::string_view agent, const Table& outgoing, const Table& agreed);

}  // namespace talvo::SyncMerge
