#pragma once

// One cycle of a catalog's sync. It downloads one page of the changes on the service. After the
// last page, it also uploads a few of the changes that the service doesn't have yet. To sync
// everything, start the next cycle immediately for as long as a cycle reports that it did
// something.
//
//   HxZuSyncCycle::Cycle cycle = HxZuSyncCycle::runOneCycleP(context);
//   cycle.done->mapDataP([](bool didAnything, int received) { ... });
//
// These are the most important requests of a cycle, in their order. The catalog's URL comes first
// in each, except for comments in a share.
//
//   GET /updates?updated_since=TIME              a page of documents that have changed there
//
//   DELETE /assets?asset_ids=ID;ID               deleted photos
//   DELETE /albums/ID/assets?asset_ids=ID;ID     photos that were removed from an album
//   DELETE /albums/ID, /spaces/ID or             a deleted album, an ended share, or a deleted
//     /assets/ID/comments/ID                       comment
//   PUT /assets/ID/revisions/ID/children/ID      the changed fields of a photo, as a new revision
//
//   PUT or POST /albums/ID                       a new or changed album
//   PUT or POST /spaces/ID                       a new or changed share
//   PUT /assets/ID/revisions/ID                  a new photo
//   PUT /albums/ID/assets                        photos that were added to an album
//   PUT /assets/ID/comments/ID                   a comment
//   PUT /assets/ID/revisions/ID/renditions/ID    a smaller picture of a photo
//   PUT /assets/ID/revisions/ID/master           its original
//
// The first group is about what other people still see, although it was changed or deleted here.
// Every cycle uploads a batch of each kind, whatever else is waiting. So a deleted comment, or the
// new pictures of a cropped photo, never wait for thousands of new photos. In the second group,
// photos are added to albums only after all albums, shares and fields of photos are sent, and the
// steps below wait for that.
//
// If the download fails, or another page may follow, nothing is uploaded: this could replace an
// edit of another device that this one hasn't seen.
//
// A change that can't be uploaded is postponed (Postponed.h), and the others continue without it.
// Once nothing else is left to do, the cycle ends with the latest postponed change's error. An
// upload counts as progress if the document on this device has changed, apart from notes about
// failed attempts, whatever the service answered. So does the first refusal of a document, since
// the service may accept the next ones.
//
// The app can be killed at any moment. All that the sync has to remember is in the catalog's store
// on the disk (docstore/overlay/ZuDocStoreImp.h): the position in the list of changes in its local
// state, and everything else in the documents. If a photo's caption was changed offline, for
// example, its local overlay contains:
//
//   before the request    caption = "Autumn"
//   during the request    also _localOnly = {_unansweredValues = {{caption = "Autumn"}}}
//   after the response    instead of that, _localOnly = {_uploadedValues = {caption = "Autumn"}}
//   after the download    no caption any more, but _zuMetadataUploadStatus = "uploaded"
//
// If the app is killed during the request, the service may have the new caption or not. The next
// cycle first downloads what has changed there:
// - If the photo has the new caption, the device recognises its own edit by `_unansweredValues`,
//   and removes the caption from the overlay.
// - If the photo has the old caption, the new one is sent again.
// - If somebody else has changed the caption too, the user has to choose one of the two
//   (docstore/overlay/EditRebase.h).
//
// All other steps are repeated if they were interrupted:
// - The position in the list of changes is stored after the documents of a page. Storing the same
//   page again changes nothing.
// - This device chooses the ids of new photos, albums, shares, comments and memberships. So none of
//   them is created twice.
// - A deletion stays in the overlay until the service confirms it, or answers that there is no such
//   document.
// - A rendition or an original counts as sent when the document has its link, which is stored after
//   the response. Of a large original, only the interrupted part is sent again.

#include "core/HxDebugTraceback.h"
#include "sync/Postponed.h"
#include "transfers/HxZuDownloadTask.h"
#include "transfers/ZuCentralUploadTask.h"

namespace talvo::HxZuSyncCycle {

/// State that a catalog's sync keeps from one cycle to the next.
struct State final : Object {
  std::string_view className() const noexcept override { return "HxZuSyncCycle::State"; }
  Postponed postponed;
  /// Postponed documents whose pause is over come after all others. While there are many others,
  /// they would wait for a long time. So this is true in every second cycle, and they then have
  /// their normal place.
  bool isTurnOfPostponed = false;
  /// A report about a failed upload.
  struct Report {
    std::string text;
    Traceback traceback;
  };
  /// The reports of the documents whose latest upload failed, by document id.
  std::map<std::string, Report, std::less<>> reports;
  /// An edit with a lower change counter than this starts no cycle: the latest cycle that found
  /// nothing to do has seen it. If it was made just before the end of that cycle, it waits for the
  /// next one.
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
