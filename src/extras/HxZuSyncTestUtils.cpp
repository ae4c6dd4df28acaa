/*
 * Puts fakes in the place of a user's session and of the upload to the service. A request is first
 * recorded, then its answer is looked up among those that the test has set: by URL for the
 * session, by document type and id for uploads. The handlers hold copies of the `LogRecord`, which
 * share their contents with the test's own, so answers set later still reach them. The mutexes
 * allow the two sides to be on different threads.
 */
#include "extras/HxZuSyncTestUtils.h"

#include "accounts/LkOAuth2SessionMessages.h"
#include "accounts/ZuAccountService.h"
#include "accounts/ZuCatalogUrls.h"
#include "core/ModuleRegistry.h"
#include "documents/UserFields.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "util/Json.h"
#include "util/LkData.h"

namespace talvo {

using namespace HxZuSyncTestUtils;

// The log.

void RecordedRequests::add(const Table& record) const {
  Lock lock(shared_->mutex);
  shared_->records.emplace_back(Value(record));
}
Table RecordedRequests::all() const {
  Lock lock(shared_->mutex);
  Table records;
  // Each entry holds a single value, the record. The list is built anew for each call, so requests
  // that arrive later don't appear in it.
  for (const PlainValues& record : shared_->records) records.append(record.values()[0]);
  return records;
}

void PresetAnswers::set(std::string_view request, const Outcome& answer) const {
  Lock lock(shared_->mutex);
  // A later answer to the same request replaces the earlier one. The status is kept as the name,
  // from which `find` rebuilds the outcome.
  shared_->answers.insert_or_assign(std::string(request),
                                    PlainValues::named(answer.status(), answer.values()));
}
Outcome PresetAnswers::find(std::string_view request) const {
  Lock lock(shared_->mutex);
  auto found = shared_->answers.find(request);
  // The fakes take a cancel as "nothing was set", so a canceled outcome can't serve as a preset
  // answer.
  if (found == shared_->answers.end()) return Outcome::canceled();
  return {found->second.name(), found->second.values()};
}

// The user.

namespace {

/// Answers in place of a user's session.
void serve(const LogRecord& log, const std::string& profileUrl, const std::string& profile) {
  using namespace LkOAuth2SessionMessages;
  using HxRequestDispatcher::onMessage;
  // Everything is captured by value, because the handlers outlive this call.
  auto answer = [=](const std::string& url, const Value& body, HttpOptions options) -> HttpResult {
    // The profile is answered before anything is recorded, so tests neither preset it nor find it
    // among the requests.
    if (url == profileUrl)
      return Outcome::data(LkData::make(profile), Table{{"status_code", "200"}});
    if (options.requestMethod.empty()) options.requestMethod = "GET";
    log.userGetPutRequests.add({{"requestMethod", options.requestMethod},
                                {"url", url},
                                {"body", body},
                                {"args", options}});
    // The method isn't part of the key: a GET and a PUT to one URL get the same answer. The
    // request has been recorded by now, even if no answer is found.
    const Outcome response = log.userGetPutResponse.find(url);
    if (response.isCanceled()) return Outcome::error("No GET data");
    if (!response.isData()) return response;
    // The second value, such as a table with `status_code`, accompanies the body; without one, an
    // empty table is passed.
    return Outcome::data(LkData::make(response.message()), response[1].tableOrEmpty());
  };
  onMessage(getP, [=](const std::string& url, const HttpOptions& options, int, Text) {
    return answer(url, {}, options);
  });
  onMessage(putP, [=](const std::string& url, const Value& body, const HttpOptions& options) {
    return answer(url, body, options);
  });
  onMessage(hasValidLoginB, [] { return LkReactive::constantB(true); });
}

}  // namespace

Ref<ZuUser> HxZuSyncTestUtils::makeFakeZuUser(const LogRecord& log, const Table& info) {
  const std::string id = info["_id"].toText();
  const std::string profileUrl = ZuCatalogUrls::baseServerUrl() + "/v1.0/accounts/" + id;
  // The fake session is registered before the user is created below. The profile is captured as
  // JSON text, from which the handler makes the body of its answer.
  Universe::current().process().modules().add(
      "LkOAuth2SessionImp", [log, profileUrl, profile = Json::to_string(info)](Module& module) {
        module.functions.emplace("initMessageProcessor",
                                 Function([=](Value) { serve(log, profileUrl, profile); }));
      });
  ZuAccountService::setCurrentUser(id);
  Ref<ZuUser> user = ZuUser::make(id);
  user->documents().setServerValueP(UserFields::kType, id, info);
  return user;
}

// Uploads and documents.

HxZuSyncCycle::Uploader HxZuSyncTestUtils::makeFakeZuCentralUploadTask(const LogRecord& log) {
  // The uploader keeps its own copy of `log`, as it may outlive the caller's reference.
  return [log](const ZuCentralUploadTask::Arguments& upload) -> Promise<void> {
    log.zuCentralUploads.add({{"catalogUrl", upload.catalogUrl},
                              {"docId", upload.docId},
                              {"docType", upload.docType},
                              {"uploadStatus", upload.uploadStatus}});
    // Type and id are joined without a separator: type "album" and id "33" give "album33".
    const Outcome result = log.zuCentralUploadResults.find(upload.docType + upload.docId);
    if (result.isCanceled())
      throw Error(
          "Unit Test Needs Updating : Didn't expect zu Central to try and upload this kind of "
          "document for this test");
    return result;
  };
}

Ref<ZuDocStore> HxZuSyncTestUtils::makeFakeDocStore(const Table& edits) {
  auto store = make<ZuDocStore>(":memory:");
  for (const Value& edit : edits.items()) store->applyOverlayToDocumentP(edit.table());
  return store;
}

}  // namespace talvo
