#pragma once

// One cycle of a catalog's sync: it takes a page of what is new on the service, then sends a few of
// the changes that the service doesn't have yet. Who wants all of them starts the next cycle at
// once, as long as one did anything.
//
//   HxZuSyncCycle::Cycle cycle = HxZuSyncCycle::runOneCycleP(context);
//   cycle.done->mapDataP([](bool didAnything, int received) { ... });
//
// Changes go out in this order: deleted photos; albums, shares and the fields of photos; what lies
// in albums; comments; then renditions, and originals last. Each step sends one batch, and the
// later ones wait until the earlier ones have nothing to send.
//
// What can't be sent is postponed, and everything else goes on without it. Its failure is the
// cycle's outcome once nothing else moves. A document counts as moved when it isn't as it was
// before, whatever the service said.

#include "sync/Postponed.h"
#include "transfers/HxZuDownloadTask.h"
#include "transfers/ZuCentralUploadTask.h"

namespace talvo::HxZuSyncCycle {

/// What one cycle of a catalog leaves for the next.
struct Memory final : Object {
  std::string_view className() const noexcept override { return "HxZuSyncCycle::Memory"; }
  Postponed postponed;
  /// In every other cycle those whose pause is over have their old places among the uploads. They
  /// would have to wait for the end of a long queue otherwise.
  bool isTurnOfPostponed = false;
  /// Of the latest uploads that failed, by document, as text.
  std::map<std::string, std::string, std::less<>> reports;
  /// A cycle that found nothing to do has seen all documents with lower change counters.
  int64_t seenUpTo = 0;
  /// Whether this cycle began with all that the service has to tell.
  bool hasAllNews = false;
};

/// Sends what waits of one document.
using Uploader = std::function<Promise<void>(const ZuCentralUploadTask::Arguments&)>;

struct Context {
  HxZuDownloadTask::Context download;
  Ref<Memory> memory = make<Memory>();
  Uploader uploadP = ZuCentralUploadTask::uploadP;
};

struct Cycle {
  /// Whether it did anything, and how many changes came. It runs while somebody wants it; there may
  /// be one at a time for a catalog.
  Promise<bool, int> done;
  /// Sends true for each step that did something. It goes on until it is closed.
  Event activityE;
};
Cycle runOneCycleP(const Context& context);

}  // namespace talvo::HxZuSyncCycle
