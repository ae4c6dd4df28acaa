#pragma once

// A remote copy of a store's documents, as a sync agent (HxSyncAgent.h) reaches it.

#include "core/Table.h"
#include "reactive/LkPromises.h"
#include "reactive/LkReactive.h"

namespace talvo {

class HxSyncPeer : public Closeable {
 public:
  /// What has changed there since a position, which is absent at first: a list of documents, and
  /// under `continueFrom` the next position, a text or a number. A document has its `_id`, the
  /// peer's stamp of this version as `_timestamp`, and all of its fields; or `_deleted`. It may
  /// have `_serverProvidedMetadata`, which belongs to the peer alone.
  virtual Promise<Table> changedDocsP(const Value& since) = 0;

  /// Takes a list of changes (SyncMerge::updateFor). Gives those that it refuses, by the documents'
  /// ids: each a message, or a table with a `message`. It is `permanent` when it is no use to send
  /// this version again, and `isEarly` when another document has to be sent first. `replacedBy` is
  /// the id of another document that the peer has in its place: then this one goes.
  virtual Promise<Table> sendUpdatesP(const Table& updates) = 0;
  /// How many changes it takes at once.
  virtual int maxUpdatesPerSend() { return 4; }

  /// Sends whenever there is a reason to sync. Without it the peer is asked every few seconds.
  virtual Event triggerSyncE() { return nullptr; }
  /// Further entries for the agent's section of the diagnostic log.
  virtual Table diagnosticLogEntries() { return {}; }

  std::string_view className() const noexcept override { return "HxSyncPeer"; }
};

}  // namespace talvo
