#include "sync/UploadQueues.h"

#include "core/Format.h"
#include "core/HxDebugTraceback.h"
#include "core/LkTableArchiving.h"
#include "core/LkTableUtils.h"
#include "documents/AssetFields.h"
#include "documents/CommentFields.h"
#include "documents/SpaceFields.h"
#include "media/OriginalFiles.h"
#include "media/ZuOriginalsRecovery.h"
#include "reactive/Coroutine.h"
#include "sync/QueuedDocuments.h"
#include "transfers/HxZuSyncConstants.h"
#include "transfers/ZuCentralUploadTask.h"

namespace talvo {

using namespace QueuedDocuments;

namespace {

using ZuCentralUploadTask::Result;

constexpr const char* kUploadsFailed = "all uploads failed";

Log& log() { return LkLogging::log("HxZuSyncCycle"); }

/// How many documents are uploaded at once, by all catalogs of the thread: fewer after timeouts.
struct Concurrency final : ModuleState {
  static constexpr int kMost = 5;
  int now = kMost;
};

// Documents, one by one.

/// Some documents that are uploaded at once.
class UploadPass final : public Object {
 public:
  explicit UploadPass(const Context& context)
      : context_(context), capture_(context.download.errorCapture->begin("processOneUploadP")) {}
  std::string_view className() const noexcept override { return "UploadPass"; }

  /// The rows as the queue gives them.
  Promise<void> runP(Rows rows) {
    Table uploads;
    // Deletions go alone: what shares the same anew is refused as long as the old share is there.
    const bool deletes = rows[0].text(2) == "deleted";
    for (auto [id, type, status, order] : rows.as<Text, Text, Text, int>())
      if (order == rows[0].integer(3) && (status == "deleted") == deletes)
        uploads.append(make<Upload>(id, type, status, order));
    const int count = static_cast<int>(uploads.length());
    int& concurrency = Universe::current().state<Concurrency>().now;
    co_await LkPromises::allP(
        [self = Ref(this)](const Ref<Upload>& upload) { return self->uploadP(upload); }, uploads,
        concurrency);
    concurrency = timeouts_ > 0 ? std::max(1, count - timeouts_)
                                : std::min(Concurrency::kMost, concurrency + 1);
    areAllRefused = refused_ == count;
  }
  bool hasMoved = false;
  bool areAllRefused = false;

 private:
  struct Upload final : Object {
    Upload(Text id, Text type, Text status, int order)
        : id(id), type(type), uploadStatus(status), order(order) {}
    std::string_view className() const noexcept override { return "UploadPass::Upload"; }
    const std::string id, type, uploadStatus;
    const int order;
    Table before;
    bool isRefused = false;
    Ref<ErrorCapture> capture;
  };

  Promise<void> uploadP(Ref<Upload> upload) {
    upload->capture = capture_->begin(upload->id);
    upload->capture->set("docType", upload->type);
    upload->capture->set("uploadStatus", upload->uploadStatus);
    upload->before = co_await documentP(context_, upload->type, upload->id);
    const Result result = co_await settled(ZuCentralUploadTask::uploadP(
        {.docStore = context_.download.docStore,
         .indexStore = context_.download.indexStore,
         .docType = upload->type,
         .docId = upload->id,
         .uploadStatus = upload->uploadStatus,
         .zuUser = context_.download.zuUser,
         .catalogUrl = context_.download.catalogUrl,
         .recoveryEffortOriginalP = ZuOriginalsRecovery::recoveryEffortOriginalP,
         .errorCaptureForDoc = upload->capture}));
    report(*upload, result);
    if (!result.isData()) co_await takeFailureP(upload, result);
    co_await judgeP(upload, co_await documentP(context_, upload->type, upload->id));
  }

  void report(const Upload& upload, const Result& result) const {
    auto& reports = context_.memory->reports;
    if (result.isData()) {
      reports.erase(upload.id);
      return;
    }
    const Value& info = result.info();
    std::string text =
        formatText("upload task for %s %s %s finished with status %s %s %s", upload.type, upload.id,
                   upload.uploadStatus, result.status(), result.message(),
                   LkTableArchiving::simpleTableToChunkString(info.tableOrEmpty()));
    // When the app ends, it goes on at the next start.
    if (result.errorCode() != "hx_err_canceled") log().warn("%s", text);
    reports[upload.id] = text + "\n\n" + HxDebugTraceback::traceback().toText() + "\n\n";
  }

  /// For the report of an error.
  static Table whatCame(const ServiceAnswer& answer) {
    return {{"status", answer.status()}, {"data", answer.message()}, {"headers", answer.info()}};
  }

  /// Looks what the service has of a document that it didn't take.
  Promise<void> takeFailureP(Ref<Upload> upload, Result failure) {
    if (failure.errorCode() == "hx_err_timeout") timeouts_++;
    upload->isRefused = failure.isRefusal();
    if (failure.httpStatus == 0) co_return;
    // A comment has no address of its own before it is sent, and never changes after that.
    if (upload->type == Document::kComment) {
      if (failure.isMissing()) co_await takeMissingP(upload);
      co_return;
    }

    // Of a photo only a revision may be missing.
    Table because = whatCame(failure);
    because.set("docUrl", failure.docUrl());
    upload->capture->set("didAttemptReload", true);
    upload->capture->set("didReloadBecause", because);
    const ServiceAnswer reload = co_await settled(
        HxZuDownloadTask::reloadDocumentP(context_.download, upload->type, failure.docUrl()));
    if (reload.isMissing()) co_return co_await takeMissingP(upload);
    if (!reload.isData()) upload->capture->set("reloadResult", whatCame(reload));
  }

  /// Only what the service has had can be gone there, and what belongs to something deleted.
  Promise<void> takeMissingP(Ref<Upload> upload) {
    const Table& document = upload->before;
    // Who has deleted a photo, the updates tell. Else the service has lost it, and its only
    // original may be here.
    if (existingFileOf(document, kBaseOriginal) || existingFileOf(document, kLatestOriginal))
      co_return;
    const bool hasBeenSent = document["_serverProvidedMetadata"].isTable() ||
                             Document::created.in(document) ||
                             Document::uploadedValues.in(document);
    if (hasBeenSent || co_await isOwnerDeletedP(*upload))
      co_await deleteHereP(context_, upload->type, upload->id);
  }
  Promise<bool> isOwnerDeletedP(const Upload& upload) const {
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
      // An id of another type gives an error. It would hold up all other uploads.
      const Outcome owner = co_await settled(documentP(context_, type, id.text()));
      if (owner.isData() && Document::isDeleted(owner[0].table())) co_return true;
    }
    co_return false;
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

  Promise<void> judgeP(Ref<Upload> upload, Table after) {
    constexpr int kLevels = 21;
    if (!LkTableUtils::deepEquals(withoutMarks(upload->before), withoutMarks(after), kLevels)) {
      hasMoved = true;
      context_.memory->postponed.remove(upload->id);
      co_return;
    }
    if (upload->isRefused) {
      refused_++;
      co_await bumpUploadWaveP(context_, upload->type, upload->id, upload->order);
      after = co_await documentP(context_, upload->type, upload->id);
    }
    postpone(context_, {{upload->id, Document::changeCounter.in(after).value_or(0)}},
             kUploadsFailed);
  }

  const Context context_;
  const Ref<ErrorCapture> capture_;
  int timeouts_ = 0;
  int refused_ = 0;
};

// Imported photos have a reference to their file: few are left to look at.
constexpr const char* kWithoutFile = R"(
    SELECT docId FROM zuUploadStatus
    WHERE docType == 'asset' AND zuUploadStatus != 'deleted' AND NOT EXISTS (
      SELECT 1 FROM cacheReferences
      WHERE cacheReferences.docId == zuUploadStatus.docId AND renditionName == 'original' ))";

/// Where the service has still to copy originals from, for copies that were made without a file.
Promise<Table> neededMastersP(Context context) {
  const Rows unsent = co_await context.download.indexStore->queryP(kWithoutFile);
  Table masters;
  for (Row row : unsent) {
    const Table photo = co_await documentP(context, Document::kAsset, row.text(0));
    if (AssetFields::originalFilePath.in(photo)) continue;
    if (auto master = AssetFields::copyMasterFrom.in(photo)) masters.append(*master);
  }
  co_return masters;
}

}  // namespace

constexpr const char* kPostponed = R"(
    SELECT docId, changeCounter FROM zuUploadStatus JOIN TEMP_ids USING( docId )
    WHERE zuUploadStatus != '_conflict')";

Promise<void> UploadQueues::reviewPostponedP(Context context) {
  context.memory->isTurnOfPostponed = !context.memory->isTurnOfPostponed;
  Postponed& postponed = context.memory->postponed;
  if (postponed.empty()) co_return;
  const Table ids = postponed.ids();
  const Rows rows = co_await context.download.indexStore->queryP(kPostponed, {}, ids);
  std::map<Text, int64_t> waiting;
  for (auto [id, counter] : rows.as<Text, int64_t>()) waiting.emplace(id, counter);
  for (const Value& id : ids.items()) {
    auto found = waiting.find(id.text());
    if (found == waiting.end() || !postponed.has(id.text(), found->second))
      postponed.remove(id.text());
  }
}

// With "+" this asks the index of deletions, not that of types.
constexpr const char* kNextToDelete = R"(
    SELECT docId, changeCounter FROM zuUploadStatus
    WHERE zuUploadStatus == 'deleted' AND +docType == 'asset'
      AND docId NOT IN ( SELECT docId FROM TEMP_ids )
    ORDER BY captureDate DESC, validRev LIMIT 100)";

Promise<bool> UploadQueues::processDeleteQueueP(Context context) {
  const Rows rows = co_await rowsP(context, kNextToDelete);
  if (rows.empty()) co_return false;

  // With a photo goes its original: copies get theirs first.
  const Table masters = co_await neededMastersP(context);
  std::vector<Waiting> photos;
  std::vector<std::string> ids;
  for (auto [id, counter] : rows.as<Text, int64_t>()) {
    auto isCopied = [address = "/assets/" + std::string(id) + "/"](const Value& master) {
      return master.text().find(address) != Text::npos;
    };
    if (std::ranges::any_of(masters.items(), isCopied)) continue;
    photos.push_back({std::string(id), counter});
    ids.emplace_back(id);
  }
  if (photos.empty()) co_return false;

  const ServiceAnswer answer = co_await settled(context.download.zuUser->getP(
      context.download.catalogUrl + "/assets?asset_ids=" + joined(ids),
      {.requestMethod = "DELETE"}));
  if (!answer.isDeleted()) {
    postpone(context, photos, answer.body());
    co_return false;
  }
  co_await deleteHereP(context, Document::kAsset, photos);
  co_return true;
}

// The index keeps one row for each document that has something to send
// (catalog/IndexTables_transfers.cpp). Its order rises as its parts are sent: first come the fields
// of all photos, then their pictures, and their originals last.
constexpr const char* kNextToSend = R"(
    SELECT docId, docType, zuUploadStatus, uploadOrder FROM zuUploadStatus
    WHERE%s AND zuUploadStatus != '_conflict' AND docType != 'album_asset'
      AND ( docType != 'asset' OR zuUploadStatus != 'deleted' ) AND uploadOrder < ?
      AND docId NOT IN ( SELECT docId FROM TEMP_ids )
    ORDER BY uploadOrder, uploadWave, zuUploadStatus, captureDate DESC, validRev LIMIT 4)";

Promise<bool> UploadQueues::processUploadQueueP(Context context, Urgency urgency) {
  const int memberships = HxZuSyncConstants::uploadOrderForDocType(Document::kAlbumAsset);
  const double end = urgency == Urgency::beforeMemberships ? memberships : 1e9;
  for (;;) {
    const Rows rows = co_await rowsP(
        context, formatText(kNextToSend, kIsNotOfOthers), {context.download.zuUser->id(), end},
        context.memory->isTurnOfPostponed ? Postponed::Which::pausing : Postponed::Which::all);
    if (rows.empty()) co_return false;
    auto pass = make<UploadPass>(context);
    co_await pass->runP(rows);
    // Those behind a refused document may be fine.
    const bool isTurnOver = std::exchange(context.memory->isTurnOfPostponed, false);
    if (pass->hasMoved || !(pass->areAllRefused || isTurnOver)) co_return pass->hasMoved;
  }
}

}  // namespace talvo
