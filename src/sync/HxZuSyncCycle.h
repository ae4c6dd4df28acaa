#pragma once

// One cycle of a catalog's sync. It downloads one page of the changes on the service, then uploads
// a few of the changes that the service doesn't have yet. To sync everything, start the next cycle
// immediately for as long as a cycle reports that it did something.
//
//   HxZuSyncCycle::Cycle cycle = HxZuSyncCycle::runOneCycleP(context);
//   cycle.done->mapDataP([](bool didAnything, int received) { ... });
//
// Changes are uploaded in this order: deleted photos; albums, shares and the fields of photos;
// which photos are in which albums; comments; renditions; originals. Each step uploads one batch.
// The steps after the fields of photos wait until the earlier ones, apart from deletions, have
// nothing left to send.
//
// A change that can't be uploaded is postponed (Postponed.h), and the others continue without it.
// Once nothing else is left to do, the cycle ends with the latest postponed change's error. An
// upload counts as progress if it changed the document on this device, whatever the service
// answered.

#include "core/HxDebugTraceback.h"
#include "sync/Postponed.h"
#include "transfers/HxZuDownloadTask.h"
#include "transfers/ZuCentralUploadTask.h"

namespace talvo::HxZuSyncCycle {

/// State that a catalog's sync keeps from one cycle to the next.
struct State final : Object {
  std::string_view className() const noexcept override { return "HxZuSyncCycle::State"; }
  Postponed postponed;
  /// True in every second cycle. Postponed documents whose pause is over are then uploaded in their
  /// normal order. In the other cycles they come after all others, so they could wait for a long
  /// time.
  bool isTurnOfPostponed = false;
  /// A report about a failed upload.
  struct Report {
    std::string text;
    Traceback traceback;
  };
  /// The reports of the documents whose latest upload failed, by document id.
  std::map<std::string, Report, std::less<>> reports;
  /// The latest cycle that found nothing to do has seen all documents with a lower change counter
  /// than this.
  int64_t seenUpTo = 0;
  /// Whether this cycle's download found no further changes on the service.
  bool hasAllUpdates = false;
  /// The highest number of changes that a download has brought.
  int longestPage = 0;
};

/// Carries out the next step of one document's upload.
using Uploader = std::function<Promise<void>(const ZuCentralUploadTask::Arguments&)>;

struct Context {
  HxZuDownloadTask::Context download;
  Ref<State> state = make<State>();
  Uploader uploadP = ZuCentralUploadTask::uploadP;
};

struct Cycle {
  /// Resolves with whether the cycle did anything, and with the number of changes that it received.
  /// The cycle only runs while somebody requests this result. A catalog can run one cycle at a
  /// time.
  Promise<bool, int> done;
  /// Sends true after each step that did something. The caller has to close it.
  Event activityE;
};
Cycle runOneCycleP(const Context& context);

}  // namespace talvo::HxZuSyncCycle
