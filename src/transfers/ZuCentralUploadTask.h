#pragma once

// Uploads one document: sends the parts that the service doesn't have yet, and records in the
// document what has been sent. The upload status (ZuCatalogUploadStatus.h) names the next step.
// Each call carries out only this step, so an upload continues where it stopped when the app was
// closed.
//
//   ZuCentralUploadTask::uploadP({.docStore = store, .docType = "asset", .docId = id,
//                                 .uploadStatus = status, .zuUser = user, .catalogUrl = url});
//
// The service may have carried out a request although its response was lost. So anything may be
// sent a second time, and nothing on the device counts as sent before the service has confirmed it.

#include "accounts/ServiceAnswer.h"
#include "accounts/ZuUser.h"
#include "core/LkTableUtils.h"
#include "indexstore/HxIndexStore.h"
#include "transfers/ErrorCapture.h"

namespace talvo::ZuCentralUploadTask {

struct Arguments {
  Ref<DocumentStore> docStore;
  /// The catalog's index, with the tables that HxZuDownloadTask.h needs.
  Ref<HxIndexStore> indexStore;
  std::string docType;
  std::string docId;
  std::string uploadStatus;
  Ref<ZuUser> zuUser;
  std::string catalogUrl;
  /// Searches for an original that is lost on this device, and records the result in the document.
  std::function<Promise<void>(const Ref<DocumentStore>& store, const Ref<HxIndexStore>& index,
                              const Table& asset)>
      recoveryEffortOriginalP = {};
  /// Takes details of this upload for the diagnostic log.
  Ref<ErrorCapture> errorCaptureForDoc = make<ErrorCapture>();
};

/// Carries out the next step of an upload. The outcome can be read as a `Result`.
Promise<void> uploadP(Arguments arguments);

/// The outcome of an upload. The values of an error are the body and the info of the service's
/// response, and the URL of the document. Without a response, the first value is a message, and the
/// info is absent.
struct Result : ServiceAnswer {
  using ServiceAnswer::ServiceAnswer;
  std::string_view docUrl() const { return (*this)[2].text(); }
  /// Returns a code such as "hx_err_timeout"; absent for most errors.
  Value errorCode() const { return LkTableUtils::derefOpt((*this)[3], "errorCodeString"); }
};

}  // namespace talvo::ZuCentralUploadTask
