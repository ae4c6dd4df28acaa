#include "sync/HxZuSyncCycle.h"

#include "sync/QueuedDocuments.h"
#include "sync/UploadQueues.h"

namespace talvo {

namespace {

using HxZuSyncCycle::Context;
using namespace UploadQueues;

Promise<bool, int> cycleP(Context context, SourceEvent activityE) {
  const Ref<ErrorCapture> capture = context.download.errorCapture->begin("syncCycle");
  capture->set("runOneCycleP", true);
  bool didAnything = false;
  auto reportActivity = [&](bool didSomething) {
    didAnything = didAnything || didSomething;
    if (didSomething && !activityE->hasBeenOrWillBeClosed()) activityE->post(true);
  };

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
  const bool hasSentFields = co_await processUploadQueueP(context, kFields);
  reportActivity(hasSentFields);
  capture->set("processUploadQueueP_DONE", true);

  const bool hasSentMemberships = !hasSentFields && co_await processCreateAlbumAssetQueueP(context);
  reportActivity(hasSentMemberships);
  capture->set("processAlbumAssetQueueP_DONE", true);

  if (!hasSentFields && !hasSentMemberships)
    reportActivity(co_await processUploadQueueP(context, kEverythingElse));
  capture->set("processSlowUploadQueueP_DONE", true);
  if (didAnything) co_return {true, received};

  context.state->seenUpTo = co_await context.download.docStore->docChangeCounterP();
  const Postponed& postponed = context.state->postponed;
  if (!postponed.empty()) co_return Outcome::error(postponed.failure());
  co_return {false, received};
}

}  // namespace

HxZuSyncCycle::Cycle HxZuSyncCycle::runOneCycleP(const Context& context) {
  const SourceEvent activityE = LkReactive::sourceE();
  return {cycleP(context, activityE), activityE};
}

}  // namespace talvo
