#include "transfers/ZuCentralUploadTask.h"

#include "accounts/ZuCatalogUrls.h"
#include "core/Format.h"
#include "core/LkLogging.h"
#include "platform/HxAppMemoryUsage.h"
#include "reactive/Coroutine.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"
#include "transfers/HxZuContentTypes.h"
#include "transfers/UploadSteps.h"
#include "transfers/ZuCentralUploadUtils.h"
#include "util/LkIdGenerator.h"
#include "util/LkJsonDecoder.h"
#include "util/LkJsonEncoder.h"

namespace talvo {

using namespace AssetFields;
using namespace UploadSteps;

namespace {

/// How the uploads of this thread went, for the diagnostic log.
class Statistics final : public ModuleState {
 public:
  Statistics() {
    HxDiagnosticLog::addLogSectionFunc([this] {
      Table stages;
      for (const auto& [status, stage] : stages_)
        stages.set(status, Table{{"nUploads", stage.uploads},
                                 {"nFails", stage.fails},
                                 {"peakRealMemory", stage.peak.realMemory},
                                 {"peakVirtualMemory", stage.peak.virtualMemory},
                                 {"elapsedTime", stage.elapsed}});
      return LogSection{.name = "Upload Status",
                        .id = "HxZuUploadTask",
                        .weight = 600,
                        .body = Table{{"uploadStatusByStage", stages}},
                        .outputForAutomation = true};
    });
  }
  static Statistics& current() { return Universe::current().state<Statistics>(); }

  void begin(const std::string& status) {
    Stage& stage = stages_[status];
    stage.uploads++;
    // It only grows.
    Process& process = Universe::current().process();
    if (!process.distribution()) stage.peak = process.shared<HxAppMemoryUsage>().getPeakUsage();
  }
  void end(const std::string& status, bool hasFailed) {
    Stage& stage = stages_[status];
    stage.fails += hasFailed;
    stage.elapsed = now() - begun_;
  }

 private:
  struct Stage {
    int uploads = 0;
    int fails = 0;
    HxAppMemoryUsage::Usage peak;  // of the whole app
    double elapsed = 0;            // since the first upload of all
  };
  static double now() { return Universe::current().process().clock().monotonic(); }
  const double begun_ = now();
  std::map<std::string, Stage> stages_;  // by upload status
};

/// The fields; and the original of a copy at once, before somebody deletes the photo that has it.
Promise<void> uploadAssetFieldsP(Upload& upload) {
  co_await uploadAssetMetadataP(upload);
  // After a failure it has a turn of its own.
  if (copyMasterFrom.in(upload.document)) (void)co_await settled(uploadAssetOriginalP(upload));
}

/// Fields, renditions and proxy.
Promise<void> uploadAssetStage1P(Upload& upload) {
  Log& log = LkLogging::log("ZuCentralUploadTask");
  co_await uploadAssetFieldsP(upload);
  static constexpr std::pair<const AssetPicture*, const char*> kRenditionSteps[] = {
      {&AssetPicture::kThumbnail, "uploadThumbnailP"},
      {&AssetPicture::kThumbnail2x, "uploadThumbnail2xP"},
      {&AssetPicture::kPreview, "uploadPreviewP"},
  };
  for (auto [picture, name] : kRenditionSteps) {
    if (!picture->fields.all.in(upload.document)) continue;
    log.debug("uploadAssetStage1P -> %s", name);
    co_await uploadAssetRenditionP(upload, picture);
  }
  if (!proxyFilePath.in(upload.document)) co_return;
  log.debug("uploadAssetStage1P -> uploadProxyP");
  co_await uploadAssetProxyP(upload);
}

Promise<void> recoverOriginalP(Upload& upload) {
  const auto& recover = upload.arguments.recoveryEffortOriginalP;
  if (!recover) return Outcome::error("Nobody here looks for lost originals");
  upload.nop = false;
  return recover(upload.arguments.docStore, upload.arguments.indexStore, upload.document);
}

Step* stepFor(std::string_view docType, std::string_view status) {
  constexpr struct {
    std::string_view docType, status;
    Step* step;
  } kSteps[] = {
      {"asset", "notUploaded_metadataOnly", uploadAssetFieldsP},
      {"asset", "notUploaded", uploadAssetStage1P},
      {"asset", "notUploadedStage2-original", uploadAssetOriginalP},
      {"asset", "recoveryEffort_original", recoverOriginalP},
      {"asset", "deleted", deleteAssetP},
      {"album", "notUploaded", uploadAlbumP},
      {"album", "deleted", deleteAlbumP},
      {"comment", "notUploaded", uploadCommentP},
      {"comment", "deleted", deleteCommentP},
      {"space", "notUploaded", uploadSpaceP},
      {"space", "deleted", deleteSpaceP},
  };
  for (const auto& each : kSteps)
    if (each.docType == docType && each.status == status) return each.step;
  return nullptr;
}

/// An error as the task gives it: with the document's address behind the answer and its info.
Outcome failure(const Upload& upload, const Outcome& outcome) {
  const Value& info = outcome[1];
  const Value key = LkTableUtils::derefOpt(info, "errorCaptureKey");
  const std::string prefix = key.isText() ? std::string(key.text()) : "unknown";
  upload.arguments.errorCaptureForDoc->set(prefix + "-putErrorData", outcome.message());
  upload.arguments.errorCaptureForDoc->set(prefix + "-putErrorHeaders", info);
  Values values{outcome[0], info, upload.docUrl};
  values.append(outcome.values().from(2));
  return Outcome(outcome.status(), values);
}

Promise<void> carryOutP(Upload& upload, Step* step) {
  const ZuCentralUploadTask::Arguments& arguments = upload.arguments;
  const auto [document, localOverlay] =
      co_await arguments.docStore->docValueOnceP(arguments.docType, arguments.docId);
  upload.document = document.table();
  upload.localOverlay = localOverlay.table();
  arguments.errorCaptureForDoc->set("docValue", document);
  arguments.errorCaptureForDoc->set("localOverlay", localOverlay);
  co_await step(upload);
}

}  // namespace

Promise<void> ZuCentralUploadTask::uploadP(Arguments arguments) {
  const std::string& status = arguments.uploadStatus;
  Step* step = stepFor(arguments.docType, status);
  if (!step)
    co_await Outcome::error(
        formatText("ZuCentralUploadTask.uploadP: unknown docType %s and/or uploadStatus %s",
                   arguments.docType, status));
  LkLogging::log("ZuCentralUploadTask")
      .info("starting upload task for %s %s: %s", arguments.docType, arguments.docId, status);
  auto upload = make<Upload>(arguments);
  Statistics::current().begin(status);
  const Outcome outcome = co_await settled(carryOutP(*upload, step));
  Statistics::current().end(status, !outcome.isData());
  if (!outcome.isData()) co_await failure(*upload, outcome);
  // So that the index looks at the document anew.
  if (upload->nop) co_await upload->applyOverlayP({{"_bump", LkIdGenerator::uuidInLowercaseHex()}});
}

namespace {

/// Notes that the revision has the look which the device's pictures show. All of them go with it,
/// since others may still replace those that were sent. A picture that has come since belongs to
/// the next one.
void attachPictures(const Upload& upload, const std::string& revision,
                    std::vector<Upload::Edit>& edits) {
  Upload::Edit& look = edits.emplace_back();
  devSettingsLastSetAtRev.set(look.overlay, revision);
  look.onlyWhile = &preview.md5;
  for (const AssetPicture* picture : AssetPicture::kRenditions) {
    const auto shows = picture->fields.revId.in(upload.document);
    const bool isOfLook = shows && shows == devSettingsLastSetAtRev.in(upload.document);
    if (!isOfLook && !picture->isNew(upload.document)) continue;
    Upload::Edit& edit = edits.emplace_back();
    picture->fields.revId.set(edit.overlay, revision);
    edit.onlyWhile = &picture->fields.md5;
  }
}

/// For an asset whose fields the service has. The answer to a new look may have been lost: then the
/// latest revision has it. Pictures that others have replaced since go there, too: two devices that
/// gave the same look would else replace each other's for ever.
Promise<void> noFieldsToUploadP(Upload& upload) {
  const Table& asset = upload.document;
  const std::string latest = upload.latestRevision();
  const bool sendsPictures = std::ranges::any_of(
      AssetPicture::kRenditions, [&](auto* picture) { return picture->isToBeSent(asset); });
  // As long as the service hasn't told of an upload, the latest may have somebody else's look.
  const bool movesPictures = sendsPictures && !Document::uploadedValues.in(asset);
  if (latest.empty() || latest == devSettingsLastSetAtRev.in(asset) ||
      !(AssetPicture::isLookNew(asset) || movesPictures))
    return upload.nothingToUploadP();
  upload.newRevId = latest;
  // Better ones of a look that was sent already stay new until they have arrived.
  if (std::ranges::any_of(AssetPicture::kRenditions, [&](auto* picture) {
        return picture->isNew(asset) && picture->isOfRevision(asset, latest);
      }))
    return upload.nothingToUploadP();
  upload.nop = false;
  std::vector<Upload::Edit> edits;
  attachPictures(upload, latest, edits);
  return upload.applyOverlaysP(edits);
}

}  // namespace

Promise<void> UploadSteps::uploadAssetMetadataP(Upload& upload) {
  const Table& document = upload.document;
  const bool isNew = !document["_serverProvidedMetadata"].isTable();
  Table payload = upload.payload();
  // A look that is given again goes again, with its pictures: another may have come in between.
  if (const Value& look = upload.localOverlay["develop"];
      !look.isAbsent() && AssetPicture::isLookNew(document))
    payload.set("develop", look);
  if (payload.empty()) co_return co_await noFieldsToUploadP(upload);

  upload.nop = false;
  const std::string revision = LkIdGenerator::uuidInLowercaseHex();
  // One without a look has the latest of all, which may be somebody else's.
  const bool hasNewLook = isNew || !payload["develop"].isAbsent();
  if (hasNewLook) upload.newRevId = revision;
  std::string url = upload.docUrl + "/revisions/" + revision;
  if (auto href = childRevisionTemplate.in(document))
    url = upload.baseUrl + ZuCatalogUrls::withId(*href, "{revision_id}", revision);

  Table record{{"user_id", upload.arguments.zuUser->id()}, {"payload", Upload::withNulls(payload)}};
  if (isNew)
    record.set("subtype", HxZuContentTypes::isVideo(contentType.in(document)) ? "video" : "jpeg");
  const std::string body = LkJsonEncoder::encodeZuUploadJson(record);
  ErrorCapture& capture = *upload.arguments.errorCaptureForDoc;
  capture.set("metadataPutUrl", url);
  capture.set("metadataPutContent", body);
  LkLogging::log("ZuCentralUploadTask").debug("PUT %s\n%s", url, body);

  co_await upload.noteSendingP(payload);
  const ServiceAnswer answer = co_await upload.putP(url, body, ZuCentralUploadUtils::jsonOptions());
  if (answer.httpStatus == 403 && answer.serviceError().code == 1002)
    Universe::current().process().print("We attempted to upload a duplicate asset: " + body);
  co_await ZuCentralUploadUtils::filter201(answer, "metadata", url, body);

  std::vector<Upload::Edit> edits(1);
  centralRevisionId.set(edits[0].overlay, revision);
  Document::uploadedValues.set(edits[0].overlay, payload);
  kUnansweredValues.remove(edits[0].overlay);
  if (hasNewLook) attachPictures(upload, revision, edits);
  co_await upload.applyOverlaysP(edits);
}

}  // namespace talvo
