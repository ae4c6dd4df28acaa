#pragma once

// A remote copy of a store's documents, as a sync agent (HxSyncAgent.h) reaches it.

#include "core/Table.h"
#include "reactive/LkPromises.h"
#include "reactive/LkReactive.h"

namespace talvo {

class HxSyncPeer : public Closeable {
 public:
  /// Returns the documents that have changed at the peer since a position, which is absent at
  /// first. The result's `continueFrom` is the next position, a text or a number. Each document has
  /// its `_id`, the peer's stamp of this version as `_timestamp`, and either all of its fields or
  /// `_deleted`. It may have `_serverProvidedMetadata`, which only the peer changes. If the result
  /// has `forceReconcile`, the agent looks for documents to merge even if it has received none.
  virtual Promise<Table> changedDocsP(const Value& since) = 0;

  /// Sends a list of updates (SyncMerge::updateFor). Returns those that the peer refuses, by
  /// document id: each a message, or a table with a `message`. The table has `permanent` if it is
  /// useless to send this version again, and `isEarly` if another document has to be sent first.
  /// `replacedBy` is the id of another document that the peer has instead; the refused document is
  /// then deleted here.
  virtual Promise<Table> sendUpdatesP(const Table& updates) = 0;
  /// The most updates that `sendUpdatesP` takes at once.
  virtual int maxUpdatesPerSend() { return 4; }

  /// Returns an event that is sent whenever there is a reason to sync. If it is null, the agent
  /// asks the peer every few seconds.
  virtual Event triggerSyncE() { return nullptr; }
  /// Further entries for the agent's section of the diagnostic log.
  virtual Table diagnosticLogEntries() { return {}; }

  std::string_view className() const noexcept override { return "HxSyncPeer"; }
};

}  // namespace talvo
