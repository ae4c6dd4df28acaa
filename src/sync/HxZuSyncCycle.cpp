#include "sync/HxZuSyncCycle.h"

#include <cassert>

#include "core/Format.h"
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

#ifndef NDEBUG
constexpr const char* kForgotten = R"(
    SELECT docId FROM zuUploadStatus
    WHERE%s AND validRev < ? AND zuUploadStatus NOT IN ( '_conflict', 'deleted' ) LIMIT 1)";

/// Checks that no edit is waiting, after no step has found anything to send. Such an edit would
/// never be sent. Only the deletion of a photo may wait, for another photo that is copied from it.
Promise<void> checkNothingIsForgottenP(Context context, int64_t begunAt) {
  const Rows forgotten = co_await context.download.indexStore->queryP(
      formatText(kForgotten, kIsNotOfOthers), {context.download.zuUser->id(), begunAt});
  assert(forgotten.empty());
}
#endif

Promise<bool, int> cycleP(Context context, SourceEvent activityE) {
  const Ref<ErrorCapture> capture = context.download.errorCapture->begin("syncCycle");
  capture->set("runOneCycleP", true);
  bool didAnything = false;
  auto reportActivity = [&](bool didSomething) {
    didAnything = didAnything || didSomething;
    if (didSomething && !activityE->hasBeenOrWillBeClosed()) activityE->post(true);
  };
  const int64_t begunAt = co_await context.download.docStore->docChangeCounterP();
  assert(begunAt >= context.state->seenUpTo);  // otherwise new edits would count as seen

  // This downloads documents only. Renditions are downloaded when they are shown
  // (media/HxZuRenditionServer).
  const auto [hadUpdates, received, hasNextPage] =
      co_await HxZuDownloadTask::downloadLatestFromZuP(context.download);
  reportActivity(hadUpdates);
  context.state->hasAllUpdates = !hadUpdates;
  // The next page may have another device's edit of a photo that was edited here, too. An upload
  // would replace that edit without a conflict. Only a page that is shorter than an earlier one is
  // certainly the last.
  int& longestPage = context.state->longestPage;
  longestPage = std::max(longestPage, received);
  if (hadUpdates && hasNextPage && received == longestPage) co_return {true, received};

  context.state->isTurnOfPostponed = !context.state->isTurnOfPostponed;
  co_await QueuedDocuments::reviewPostponedP(context);

  // What other people still see, although it was changed or deleted here. There may be thousands of
  // new photos, so this doesn't wait for anything new.
  reportActivity(co_await processDeleteQueueP(context));
  capture->set("processDeleteAssetQueueP_DONE", true);
  reportActivity(co_await processDeleteAlbumAssetQueueP(context));
  reportActivity(co_await processUploadQueueP(context, kChanges));

  // The service has to know a new photo before it accepts anything else about it.
  const bool hasSentFields = co_await processUploadQueueP(context, kNewFields);
  reportActivity(hasSentFields);
  capture->set("processUploadQueueP_DONE", true);

  const bool hasSentMemberships = !hasSentFields && co_await processCreateAlbumAssetQueueP(context);
  reportActivity(hasSentMemberships);
  capture->set("processAlbumAssetQueueP_DONE", true);

  if (!hasSentFields && !hasSentMemberships)
    reportActivity(co_await processUploadQueueP(context, kEverythingElse));
  capture->set("processSlowUploadQueueP_DONE", true);
  if (didAnything) co_return {true, received};

  // If an edit was made after its step had run, another cycle is needed.
  context.state->seenUpTo = co_await context.download.docStore->docChangeCounterP();
  co_await QueuedDocuments::reviewPostponedP(context);
  const Postponed& postponed = context.state->postponed;
  const Rows edits =
      co_await context.download.indexStore->queryP(kEditsSince, {begunAt}, postponed.ids());
  if (!edits.empty()) co_return {true, received};
  if (!postponed.empty()) co_return Outcome::error(postponed.failure());
#ifndef NDEBUG
  co_await checkNothingIsForgottenP(context, begunAt);
#endif
  co_return {false, received};
}

}  // namespace

HxZuSyncCycle::Cycle HxZuSyncCycle::runOneCycleP(const Context& context) {
  const SourceEvent activityE = LkReactive::sourceE();
  return {cycleP(context, activityE), activityE};
}

}  // namespace talvo
