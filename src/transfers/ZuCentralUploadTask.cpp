/*
 * Picks the one step that a document's type and upload status call for, runs it and reports how it
 * ended. `uploadP` looks the step up with `stepFor`, counts it in `Statistics` and has `runStepP`
 * load the document into an `Upload`, the state that the step functions share. An error leaves
 * through `failure`, which adds the document's URL. After a success, the document gets a `_bump`
 * if the step has left `nop` set.
 */
#include "transfers/ZuCentralUploadTask.h"

#include <cassert>

#include "core/Format.h"
#include "core/HxTimer.h"
#include "core/LkLogging.h"
#include "platform/HxAppMemoryUsage.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"
#include "transfers/UploadSteps.h"
#include "util/LkIdGenerator.h"

namespace talvo {

using namespace AssetFields;
using namespace UploadSteps;

namespace {

/// Counts the uploads of this thread, for the diagnostic log.
class Statistics final : public ModuleState {
 public:
  // The function builds its table from `stages_` each time it is called. At registration the map
  // is still empty.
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

  // Counts before the step runs, so an upload that never ends adds to `uploads` but not to `fails`
  // or `elapsed`.
  void begin(const std::string& status) {
    Stage& stage = stages_[status];
    stage.uploads++;
    // The peak usage only grows.
    Process& process = Universe::current().process();
    if (!process.distribution()) stage.peak = process.shared<HxAppMemoryUsage>().getPeakUsage();
  }
  // `hasFailed` adds 0 or 1. `elapsed` is replaced, not summed: uploads of one status that end 3
  // and 8 after `begun_` leave 8, not 11.
  void end(const std::string& status, bool hasFailed) {
    Stage& stage = stages_[status];
    stage.fails += hasFailed;
    stage.elapsed = HxTimer::now() - begun_;
  }

 private:
  struct Stage {
    int uploads = 0;
    int fails = 0;
    HxAppMemoryUsage::Usage peak;  // of the whole app
    double elapsed = 0;            // since the first upload of all
  };
  const double begun_ = HxTimer::now();
  std::map<std::string, Stage> stages_;  // by upload status
};

/// Uploads the fields. If the original has to be copied from another photo, copies it at once,
/// before somebody deletes that photo.
Promise<void> uploadAssetFieldsP(Upload& upload) {
  // An error here ends the function, so the copy is tried only once the fields have been sent.
  co_await uploadAssetMetadataP(upload);
  // If copying fails, it becomes a step of its own.
  if (copyMasterFrom.in(upload.document)) (void)co_await settled(uploadAssetOriginalP(upload));
}

/// Uploads fields, renditions and proxy.
Promise<void> uploadAssetStage1P(Upload& upload) {
  Log& log = LkLogging::log("ZuCentralUploadTask");
  co_await uploadAssetFieldsP(upload);
  static constexpr std::pair<const AssetPicture*, const char*> kRenditionSteps[] = {
      {&AssetPicture::kThumbnail, "uploadThumbnailP"},
      {&AssetPicture::kThumbnail2x, "uploadThumbnail2xP"},
      {&AssetPicture::kPreview, "uploadPreviewP"},
  };
  // An error in one picture ends the whole stage, so the pictures after it and the proxy are left
  // for a later call.
  for (auto [picture, name] : kRenditionSteps) {
    if (!picture->fields.all.in(upload.document)) continue;
    log.debug("uploadAssetStage1P -> %s", name);
    co_await uploadAssetRenditionP(upload, picture);
  }
  if (!proxyFilePath.in(upload.document)) co_return;
  log.debug("uploadAssetStage1P -> uploadProxyP");
  co_await uploadAssetProxyP(upload);
}

// Without a callback the step fails. Otherwise `nop` is cleared, so that `uploadP` adds no
// `_bump`: the callback itself records its result in the document.
Promise<void> recoverOriginalP(Upload& upload) {
  const auto& recover = upload.arguments.recoveryEffortOriginalP;
  if (!recover) return Outcome::error("Nobody here looks for lost originals");
  upload.nop = false;
  return recover(upload.arguments.docStore, upload.arguments.indexStore, upload.document);
}

// Both texts must match a row exactly. "album" with "notUploaded_metadataOnly" has no row and
// gives null, as does the status "uploaded", so callers must check the result.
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

/// Returns an error as `uploadP` ends with it: the response and its info, and then the document's
/// URL.
Outcome failure(const Upload& upload, const Outcome& outcome) {
  // Without a response the info is absent and the prefix becomes "unknown". With the key "k", the
  // details are stored as "k-putErrorData" and "k-putErrorHeaders".
  const Value& info = outcome[1];
  const Value key = LkTableUtils::derefOpt(info, "errorCaptureKey");
  const std::string prefix = key.isText() ? std::string(key.text()) : "unknown";
  upload.arguments.errorCaptureForDoc->set(prefix + "-putErrorData", outcome.message());
  upload.arguments.errorCaptureForDoc->set(prefix + "-putErrorHeaders", info);
  // The URL is inserted at index 2 and moves the rest up by one: what was value 2 becomes value 3,
  // where `Result::errorCode` looks.
  Values values{outcome[0], info, upload.docUrl};
  values.append(outcome.values().from(2));
  return Outcome(outcome.status(), values);
}

// The step works on the document as read here. The details for the log are stored before the step
// starts, so they are there if it fails.
Promise<void> runStepP(Upload& upload, Step* step) {
  const ZuCentralUploadTask::Arguments& arguments = upload.arguments;
  const auto [document, localOverlay] =
      co_await arguments.docStore->docValueOnceP(arguments.docType, arguments.docId);
  upload.document = document.table();
  upload.localOverlay = localOverlay.table();
  // Only the user may decide whose value replaces the other.
  assert(upload.document["_conflict"].isAbsent() || Document::isDeleted(upload.document));
  arguments.errorCaptureForDoc->set("docValue", document);
  arguments.errorCaptureForDoc->set("localOverlay", localOverlay);
  co_await step(upload);
}

}  // namespace

Promise<void> ZuCentralUploadTask::uploadP(Arguments arguments) {
  // Refers into `arguments`, which the coroutine owns by value, so it stays valid across each
  // `co_await`.
  const std::string& status = arguments.uploadStatus;
  Step* step = stepFor(arguments.docType, status);
  if (!step)
    co_await Outcome::error(
        formatText("ZuCentralUploadTask.uploadP: unknown docType %s and/or uploadStatus %s",
                   arguments.docType, status));
  LkLogging::log("ZuCentralUploadTask")
      .info("starting upload task for %s %s: %s", arguments.docType, arguments.docId, status);
  auto upload = make<Upload>(arguments);
  // Comes after the lookup, so an unknown type or status leaves no entry in the statistics.
  Statistics::current().begin(status);
  // `settled` turns an error into a value. Without it, an error would leave `uploadP` here, and
  // `end` would never count the failure.
  const Outcome outcome = co_await settled(runStepP(*upload, step));
  Statistics::current().end(status, !outcome.isData());
  // Awaiting an error ends `uploadP`, so the `_bump` below is reached only after a success.
  if (!outcome.isData()) co_await failure(*upload, outcome);
  // Changes the document, so that the index looks at it again.
  if (upload->nop) co_await upload->applyOverlayP({{"_bump", LkIdGenerator::uuidInLowercaseHex()}});
}

}  // namespace talvo
