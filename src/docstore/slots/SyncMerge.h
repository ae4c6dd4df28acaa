#pragma once

// Merges a document that was changed both here and at a sync peer. All functions are pure.
// HxSyncAgent.h describes when they are used.
//
// Both sides are compared with the *agreed* value, the last one that both are known to have had. A
// change that only one side made is taken over. Where both changed a field differently, the local
// value stays, and the peer's value is recorded in the document as a conflict:
//
//   {x = 46, _syncStatus = {zu = {timestamp = 2, conflicts = {x = 45}}}}
//
// While the recorded values differ from the document's, nothing of the document is sent. The
// conflict ends when either side takes the other's value. A local deletion is sent in any case.

#include <optional>
#include <string>

#include "core/Table.h"

namespace talvo::SyncMerge {

/// Returns whether a document from the store is so damaged that none of its fields could be read.
bool isDamaged(const Table& document);

/// Returns what the agent has noted in a document, under `_syncStatus`.
Table statusOf(const Table& document, std::string_view agent);
/// Returns an overlay for the slot "main" that changes the agent's notes in a document.
Table statusOverlay(const Value& docId, std::string_view agent, const Table& change);

/// Returns the agreed value after an upload whose response was lost. A field is agreed on if the
/// peer's new value has it as it was sent.
Table agreedAfterLostResponse(const Table& incoming, const Table& sent, const Table& agreed);

struct Merged {
  Table main;
  Table agreed;
};
/// Merges the peer's new value into the local document. An empty document stands for a missing one.
Merged merge(std::string_view agent, const Table& incoming, const Table& main, const Table& agreed);

/// Returns whether a document may be sent: it has no conflict, its conflicts are resolved, or it is
/// deleted.
bool isSendable(const Table& main, std::string_view agent);

/// Returns the update to send to the peer; std::nullopt if the peer has all fields already. The
/// update is an overlay over the agreed value, or the whole of a new document. It also has
///   `_timestamp`               the peer's stamp of the version that was changed, or ":new:"
///   `_fullDocValue`            all fields, and what the peer itself provided
///   `_previouslyAgreedValue`   unless the document is new
std::optional<Table> updateFor(std::string_view agent, const Table& outgoing, const Table& agreed);

}  // namespace talvo::SyncMerge
