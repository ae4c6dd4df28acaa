#pragma once

// Sends what the service doesn't have yet of one document, and notes in the document what it has
// then. The upload status (ZuCatalogUploadStatus.h) says what is next; each call does that, and no
// more, so that an upload goes on where it stopped whenever the app was closed.
//
//   ZuCentralUploadTask::uploadP({.docStore = store, .docType = "asset", .docId = id,
//                                 .uploadStatus = status, .zuUser = user, .catalogUrl = url});
//
// A request may have been carried out although its answer got lost. Whatever is sent may therefore
// come a second time, and nothing on the device counts as sent before the service has said so.

#include "accounts/ServiceAnswer.h"
#include "accounts/ZuUser.h"
#include "core/LkTableUtils.h"
#include "indexstore/HxIndexStore.h"
#include "transfers/ErrorCapture.h"

namespace talvo::ZuCentralUploadTask {

struct Arguments {
  Ref<DocumentStore> docStore;
  /// With the catalog's tables; see HxZuDownloadTask.h.
  Ref<HxIndexStore> indexStore;
  std::string docType;
  std::string docId;
  std::string uploadStatus;
  Ref<ZuUser> zuUser;
  std::string catalogUrl;
  /// Looks for an original that is lost on this device, and notes in the document how that ended.
  std::function<Promise<void>(const Ref<DocumentStore>& store, const Ref<HxIndexStore>& index,
                              const Table& asset)>
      recoveryEffortOriginalP = {};
  /// Of this upload, for the diagnostic log.
  Ref<ErrorCapture> errorCaptureForDoc = make<ErrorCapture>();
};

/// How it ended is a `Result`.
Promise<void> uploadP(Arguments arguments);

/// An error has the service's answer, or a message and nothing, and then the document's address.
struct Result : ServiceAnswer {
  using ServiceAnswer::ServiceAnswer;
  std::string_view docUrl() const { return (*this)[2].text(); }
  /// Such as "hx_err_timeout"; absent for most.
  Value errorCode() const { return LkTableUtils::derefOpt((*this)[3], "errorCodeString"); }
};

}  // namespace talvo::ZuCentralUploadTask
