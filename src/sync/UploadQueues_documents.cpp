// Uploads documents, each with its pending fields, renditions or original.

#include "core/Format.h"
#include "core/HxDebugTraceback.h"
#include "core/LkTableArchiving.h"
#include "core/LkTableUtils.h"
#include "documents/CommentFields.h"
#include "documents/SpaceFields.h"
#include "media/ZuOriginalsRecovery.h"
#include "sync/LostDocuments.h"
#include "sync/UploadQueues.h"

namespace talvo {

using namespace LostDocuments;
using namespace QueuedDocuments;

namespace {

using ZuCentralUploadTask::Result;

constexpr const char* kUploadsFailed = "all uploads failed";

Log& log() { return LkLogging::log("HxZuSyncCycle"); }

/// How many documents are uploaded in parallel. All catalogs of the thread share this number, which
/// is lowered after timeouts.
struct Concurrency final : ModuleState {
  static constexpr int kMost = 5;
  int now = kMost;
};

/// Uploads some documents in parallel, and acts on the responses.
class UploadPass final : public Object {
 public:
  explicit UploadPass(const Context& context)
      : context_(context), capture_(context.download.errorCapture->begin("processOneUploadP")) {}
  std::string_view className() const noexcept override { return "UploadPass"; }

  /// Uploads the documents of those rows of `kNextToSend` that have the first row's upload order.
  Promise<void> runP(Rows rows) {
    Table uploads;
    for (auto [id, type, status, order] : rows.as<Text, Text, Text, int>())
      if (order == rows[0].integer(3)) uploads.append(make<Upload>(id, type, status));
    const int count = static_cast<int>(uploads.length());
    int& concurrency = Universe::current().state<Concurrency>().now;
    co_await LkPromises::allP(
        [self = Ref(this)](const Ref<Upload>& upload) { return self->uploadP(upload); }, uploads,
        concurrency);
    concurrency = timeouts_ > 0 ? std::max(1, count - timeouts_)
                                : std::min(Concurrency::kMost, concurrency + 1);
  }
  bool madeProgress = false;

 private:
  struct Upload final : Object {
    Upload(Text id, Text type, Text status) : id(id), type(type), uploadStatus(status) {}
    std::string_view className() const noexcept override { return "UploadPass::Upload"; }
    const std::string id, type, uploadStatus;
    Table before;
    bool isRefused = false;
    bool isLasting = false;  // whether the failure is likely to last
    Ref<ErrorCapture> capture;
  };

  Promise<void> uploadP(Ref<Upload> upload) {
    // While another upload waited for its timeout, another device may have edited this document. So
    // it is left for the next cycle, which downloads that edit first.
    if (timeouts_ > 0) co_return;
    upload->capture = capture_->begin(upload->id);
    upload->capture->set("docType", upload->type);
    upload->capture->set("uploadStatus", upload->uploadStatus);
    upload->before = co_await documentP(context_, upload->type, upload->id);
    const Result result = co_await settled(
        context_.uploadP({.docStore = context_.download.docStore,
                          .indexStore = context_.download.indexStore,
                          .docType = upload->type,
                          .docId = upload->id,
                          .uploadStatus = upload->uploadStatus,
                          .zuUser = context_.download.zuUser,
                          .catalogUrl = context_.download.catalogUrl,
                          .recoveryEffortOriginalP = ZuOriginalsRecovery::recoveryEffortOriginalP,
                          .errorCaptureForDoc = upload->capture}));
    report(*upload, result);
    if (!result.isData()) co_await handleFailureP(upload, result);
    co_await postponeIfUnchangedP(upload, co_await documentP(context_, upload->type, upload->id));
  }

  void report(const Upload& upload, const Result& result) const {
    auto& reports = context_.state->reports;
    if (result.isData()) {
      reports.erase(upload.id);
      return;
    }
    const Value& info = result.info();
    std::string text =
        formatText("upload task for %s %s %s finished with status %s %s %s", upload.type, upload.id,
                   upload.uploadStatus, result.status(), result.message(),
                   LkTableArchiving::simpleTableToChunkString(info.tableOrEmpty()));
    // An upload that was canceled, because the app ends, continues at the next start.
    if (result.errorCode() != "hx_err_canceled") log().warn("%s", text);
    reports[upload.id] = {text, HxDebugTraceback::traceback()};
  }

  /// Describes a response for an error report.
  static Table describeResponse(const ServiceAnswer& answer) {
    return {{"status", answer.status()}, {"data", answer.message()}, {"headers", answer.info()}};
  }

  /// Acts on a failed upload: reloads the document from the service, and finds out whether it still
  /// exists there.
  Promise<void> handleFailureP(Ref<Upload> upload, Result failure) {
    if (failure.errorCode() == "hx_err_timeout") timeouts_++;
    upload->isRefused = failure.isRefusal();
    // If the service fails to store a photo's pictures, they would be sent again all day, at the
    // expense of the user's data plan.
    const std::string& status = upload->uploadStatus;
    const bool isLarge = upload->type == Document::kAsset &&
                         (status == "notUploaded" || status == "notUploadedStage2-original");
    upload->isLasting = upload->isRefused || (isLarge && failure.httpStatus >= 500);
    if (failure.httpStatus == 0) co_return;
    // A comment can't be reloaded: it has no URL before it has been sent. It never changes
    // afterwards.
    if (upload->type == Document::kComment) {
      if (failure.isMissing()) co_await handleMissingP(upload);
      co_return;
    }

    // If the service responds "not found" for a photo, perhaps only a revision is missing. So the
    // document itself is reloaded.
    Table because = describeResponse(failure);
    because.set("docUrl", failure.docUrl());
    upload->capture->set("didAttemptReload", true);
    upload->capture->set("didReloadBecause", because);
    const ServiceAnswer reload = co_await settled(
        HxZuDownloadTask::reloadDocumentP(context_.download, upload->type, failure.docUrl()));
    if (reload.isMissing()) co_return co_await handleMissingP(upload);
    if (!reload.isData()) upload->capture->set("reloadResult", describeResponse(reload));
  }

  /// Acts on a document that the service doesn't have. Only the feed of updates tells whether it
  /// has been deleted there. So it stays, unless it is a comment or share of something that has
  /// been deleted. The upload steps of albums and shares send lost ones as new ones themselves.
  Promise<void> handleMissingP(Ref<Upload> upload) {
    if (upload->type == Document::kAsset) co_return co_await sendAgainP(context_, upload->before);
    const std::string deleted = co_await deletedOwnerP(*upload);
    if (deleted == Document::kSpace) {
      co_await leaveDeletedSpaceP(*upload);
    } else if (!deleted.empty()) {
      co_await deleteHereP(context_, upload->type, upload->id);
    }
  }
  /// Moves a comment from a deleted space to the one that now shares the same album. There is such
  /// a space if two people have shared the album at the same time. Otherwise the comment becomes
  /// one of the library itself.
  Promise<void> leaveDeletedSpaceP(const Upload& comment) const {
    const Value deleted = CommentFields::localSpace.in(comment.before).value();
    const Table space = co_await documentP(context_, Document::kSpace, deleted.text());
    const Rows present = co_await context_.download.indexStore->queryP(
        "SELECT spaceId FROM space_album WHERE albumId == ?", {SpaceFields::localAlbum.in(space)});
    Table overlay;
    if (present.empty()) {
      CommentFields::localSpace.remove(overlay);
    } else {
      CommentFields::localSpace.set(overlay, present[0].value(0));
    }
    co_await context_.download.docStore->editP(comment.type, comment.id, overlay);
  }
  /// Returns the type of the photo, album or share that a comment or share belongs to, if it has
  /// been deleted, as far as this device knows; otherwise an empty text. If the service has lost
  /// one of them, makes the next cycles upload it again.
  Promise<std::string> deletedOwnerP(const Upload& upload) const {
    std::vector<std::pair<Text, Value>> owners;
    if (upload.type == Document::kComment) {
      owners = {{Document::kAsset, CommentFields::localAsset.in(upload.before)},
                {Document::kSpace, CommentFields::localSpace.in(upload.before)}};
    } else if (upload.type == Document::kSpace) {
      owners = {{Document::kAsset, SpaceFields::localAsset.in(upload.before)},
                {Document::kAlbum, SpaceFields::localAlbum.in(upload.before)}};
    }
    for (const auto& [type, id] : owners) {
      if (!id.isText()) continue;
      // `settled`, because a malformed id gives an error, which would hold up all other uploads.
      const Outcome owner = co_await settled(documentP(context_, type, id.text()));
      if (!owner.isData()) continue;
      if (Document::isDeleted(owner[0].table())) co_return std::string(type);
      co_await checkOwnerP(context_, std::string(type), std::string(id.text()));
    }
    co_return "";
  }

  static Table withoutMarks(const Table& document) {
    Table copy = document.copy();
    for (const char* mark : {"_changeCounter", "_bump"}) copy.set(mark, {});
    if (const Value& local = document["_localOnly"]; local.isTable()) {
      Table notes = local.table().copy();
      for (const char* mark : {"_bump", "uploadWave", "_unansweredValues"}) notes.set(mark, {});
      copy.set("_localOnly", notes.empty() ? Value() : notes);
    }
    return copy;
  }

  /// Finds out whether the upload or the user has changed the document, which counts as progress.
  /// Otherwise the document is postponed.
  Promise<void> postponeIfUnchangedP(Ref<Upload> upload, Table after) {
    auto hasChanged = [&] {
      constexpr int kLevels = 21;
      return !LkTableUtils::deepEquals(withoutMarks(upload->before), withoutMarks(after), kLevels);
    };
    if (upload->isRefused && !hasChanged())
      after = co_await bumpUploadWaveP(context_, upload->type, upload->id);
    if (hasChanged()) {
      madeProgress = true;
      context_.state->postponed.remove(upload->id);
      co_return;
    }
    const bool isNew =
        context_.state->postponed.add(upload->id, Document::changeCounter.in(after).value_or(0),
                                      kUploadsFailed, upload->isLasting);
    madeProgress = madeProgress || (isNew && upload->isRefused);
  }

  const Context context_;
  const Ref<ErrorCapture> capture_;
  int timeouts_ = 0;
};

}  // namespace

// The index keeps one row for each document that has something to send
// (catalog/IndexTables_transfers.cpp). A new photo's `uploadOrder` rises as its parts are sent:
// first come the fields of all photos, then their renditions, and originals last.
constexpr const char* kNextToSend = R"(
    SELECT docId, docType, zuUploadStatus, uploadOrder FROM zuUploadStatus
    WHERE%s AND zuUploadStatus != '_conflict' AND docType != 'album_asset'
      AND ( docType != 'asset' OR zuUploadStatus != 'deleted' ) AND %s
      AND docId NOT IN ( SELECT docId FROM TEMP_ids )
    ORDER BY uploadOrder, uploadWave, zuUploadStatus, captureDate DESC, validRev LIMIT 4)";

Promise<bool> UploadQueues::processUploadQueueP(Context context, const char* condition) {
  const Rows rows = co_await rowsP(context, formatText(kNextToSend, kIsNotOfOthers, condition),
                                   {context.download.zuUser->id()});
  if (rows.empty()) co_return false;
  auto pass = make<UploadPass>(context);
  co_await pass->runP(rows);
  co_return pass->madeProgress;
}

}  // namespace talvo
