#include "sync/HxZuSyncCycle.h"

#include "reactive/Coroutine.h"
#include "sync/QueuedDocuments.h"
#include "sync/UploadQueues.h"

namespace talvo {

namespace {

using HxZuSyncCycle::Context;
using namespace UploadQueues;

constexpr const char* kEditsSince = R"(
    SELECT docId FROM zuUploadStatus
    WHERE validRev >= ? AND zuUploadStatus != '_conflict'
      AND docId NOT IN ( SELECT docId FROM TEMP_ids ) LIMIT 1)";

Promise<bool, int> cycleP(Context context, SourceEvent activityE) {
  const Ref<ErrorCapture> capture = context.download.errorCapture->begin("syncCycle");
  capture->set("runOneCycleP", true);
  bool didAnything = false;
  auto note = [&](bool didSomething) {
    didAnything = didAnything || didSomething;
    if (didSomething && !activityE->hasBeenOrWillBeClosed()) activityE->post(true);
  };
  const int64_t begunAt = co_await context.download.docStore->docChangeCounterP();

  // Documents come without their pictures: media/HxZuRenditionServer fetches those that are shown.
  const auto [hadUpdates, received] =
      co_await HxZuDownloadTask::downloadLatestFromZuP(context.download);
  note(hadUpdates);
  context.memory->hasAllNews = !hadUpdates;

  co_await QueuedDocuments::reviewPostponedP(context);
  note(co_await processDeleteQueueP(context));
  capture->set("processDeleteAssetQueueP_DONE", true);

  // Albums, shares, and the fields of photos. The service has to know a new photo before anything
  // else of it can follow.
  const bool hasSentFields = co_await processUploadQueueP(context, Urgency::beforeMemberships);
  note(hasSentFields);
  capture->set("processUploadQueueP_DONE", true);

  // Which albums it lies in.
  const bool hasSentMemberships = !hasSentFields && co_await processAlbumAssetQueueP(context);
  note(hasSentMemberships);
  capture->set("processAlbumAssetQueueP_DONE", true);

  // Its renditions; and its original, once no photo has renditions to send.
  if (!hasSentFields && !hasSentMemberships)
    note(co_await processUploadQueueP(context, Urgency::all));
  capture->set("processSlowUploadQueueP_DONE", true);
  if (didAnything) co_return {true, received};

  // An edit that came after its step had passed is a reason for another cycle.
  context.memory->seenUpTo = co_await context.download.docStore->docChangeCounterP();
  const Postponed& postponed = context.memory->postponed;
  const Rows edits =
      co_await context.download.indexStore->queryP(kEditsSince, {begunAt}, postponed.ids());
  if (edits.empty() && !postponed.empty()) co_return Outcome::error(postponed.failure());
  co_return {!edits.empty(), received};
}

}  // namespace

HxZuSyncCycle::Cycle HxZuSyncCycle::runOneCycleP(const Context& context) {
  const SourceEvent activityE = LkReactive::sourceE();
  return {cycleP(context, activityE), activityE};
}

}  // namespace talvo
