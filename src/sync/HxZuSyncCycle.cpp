#include "sync/HxZuSyncCycle.h"

#include "sync/UploadQueues.h"

namespace talvo {

namespace {

using HxZuSyncCycle::Context;
using namespace UploadQueues;

class CycleRun final : public Object {
 public:
  explicit CycleRun(const Context& context) : context_(context) {}
  std::string_view className() const noexcept override { return "HxZuSyncCycle"; }

  Promise<bool, int> runP() {
    capture_->set("runOneCycleP", true);
    Ref<CycleRun> self(this);
    return context_.download.docStore->docChangeCounterP()
        ->mapDataP([self](int64_t counter) {
          self->begunAt_ = counter;
          return HxZuDownloadTask::downloadLatestFromZuP(self->context_.download);
        })
        ->mapDataP([self](bool hadUpdates, int count) {
          self->received_ = count;
          self->note(hadUpdates);
          return reviewPostponedP(self->context_);
        })
        ->mapDataP([self] {
          return self->stepP("processDeleteAssetQueueP_DONE", processDeleteQueueP(self->context_));
        })
        ->mapDataP([self] {
          return self->stepP("processUploadQueueP_DONE",
                             processUploadQueueP(self->context_, Urgency::beforeMemberships));
        })
        ->mapDataP([self](bool hasSent) {
          self->hasSent_ = hasSent;
          return self->stepP("processAlbumAssetQueueP_DONE",
                             hasSent ? nothingP() : processAlbumAssetQueueP(self->context_));
        })
        ->mapDataP([self](bool hasSent) {
          return self->stepP("processSlowUploadQueueP_DONE",
                             hasSent || self->hasSent_
                                 ? nothingP()
                                 : processUploadQueueP(self->context_, Urgency::all));
        })
        ->mapDataP([self] { return self->endP(); });
  }

  const SourceEvent activityE = LkReactive::sourceE();

 private:
  static Promise<bool> nothingP() { return Outcome::data(false); }

  void note(bool didSomething) {
    didAnything_ = didAnything_ || didSomething;
    if (didSomething && !activityE->hasBeenOrWillBeClosed()) activityE->post(true);
  }
  Promise<bool> stepP(const char* mark, const Promise<bool>& step) {
    return step->mapDataP([self = Ref(this), mark](bool hasMoved) {
      self->capture_->set(mark, true);
      self->note(hasMoved);
      return hasMoved;
    });
  }

  /// An edit that came after its step had passed is a reason for another cycle.
  Promise<bool, int> endP() {
    if (didAnything_) return Outcome::data(true, received_);
    return context_.download.docStore->docChangeCounterP()
        ->mapDataP([self = Ref(this)](int64_t counter) {
          self->context_.memory->seenUpTo = counter;
          return self->context_.download.indexStore->queryP(
              "SELECT docId FROM zuUploadStatus WHERE validRev >= ? AND zuUploadStatus != "
              "'_conflict' AND docId NOT IN ( SELECT docId FROM TEMP_ids ) LIMIT 1",
              {self->begunAt_}, self->context_.memory->postponed.ids());
        })
        ->mapDataP([self = Ref(this)](const Rows& edits) -> Resolved<bool, int> {
          const Postponed& postponed = self->context_.memory->postponed;
          if (edits.empty() && !postponed.empty()) return Outcome::error(postponed.failure());
          return {!edits.empty(), self->received_};
        });
  }

  const Context context_;
  const Ref<ErrorCapture> capture_ = context_.download.errorCapture->begin("syncCycle");
  int64_t begunAt_ = 0;  // the next change counter then
  int received_ = 0;
  bool didAnything_ = false;
  bool hasSent_ = false;
};

}  // namespace

HxZuSyncCycle::Cycle HxZuSyncCycle::runOneCycleP(const Context& context) {
  auto run = make<CycleRun>(context);
  return {run->runP(), run->activityE};
}

}  // namespace talvo
