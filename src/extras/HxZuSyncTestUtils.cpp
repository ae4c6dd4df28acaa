#include "extras/HxZuSyncTestUtils.h"

#include <mutex>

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

// Canned answers.

struct Canned::Shared {
  std::mutex mutex;
  std::map<std::string, PlainValues, std::less<>> answers;  // named by their status
  std::vector<PlainValues> asked;
};

std::shared_ptr<Canned::Shared> Canned::makeShared() { return std::make_shared<Shared>(); }

void Canned::answer(std::string_view to, const Outcome& answer) const {
  std::scoped_lock lock(shared_->mutex);
  shared_->answers.insert_or_assign(std::string(to),
                                    PlainValues::named(answer.status(), answer.values()));
}

Table Canned::asked() const {
  std::scoped_lock lock(shared_->mutex);
  Table records;
  for (const PlainValues& record : shared_->asked) records.append(record.values()[0]);
  return records;
}

void Canned::clear() const {
  std::scoped_lock lock(shared_->mutex);
  shared_->answers.clear();
  shared_->asked.clear();
}

Outcome Canned::take(std::string_view to, const Table& record) const {
  std::scoped_lock lock(shared_->mutex);
  shared_->asked.emplace_back(Value(record));
  auto found = shared_->answers.find(to);
  if (found == shared_->answers.end()) return Outcome::canceled();
  return {found->second.name(), found->second.values()};
}

// The user.

namespace {

/// Canned in place of a user's session.
void serve(const Canned& requests, const std::string& profileUrl, const std::string& profile) {
  using namespace LkOAuth2SessionMessages;
  using HxRequestDispatcher::onMessage;
  auto answer = [=](const std::string& url, const Value& body, HttpOptions options) -> HttpResult {
    if (url == profileUrl)
      return Outcome::data(LkData::make(profile), Table{{"status_code", "200"}});
    if (options.requestMethod.empty()) options.requestMethod = "GET";
    const Outcome outcome = requests.take(url, {{"requestMethod", options.requestMethod},
                                                {"url", url},
                                                {"body", body},
                                                {"args", options}});
    if (outcome.isCanceled()) return Outcome::error("No GET data");
    if (!outcome.isData()) return outcome;
    return Outcome::data(LkData::make(outcome.message()), outcome[1].tableOrEmpty());
  };
  onMessage(getP, [=](const std::string& url, const HttpOptions& options, int, Text) {
    return answer(url, {}, options);
  });
  onMessage(putP, [=](const std::string& url, const Value& body, const HttpOptions& options) {
    return answer(url, body, options);
  });
  onMessage(hasValidLoginB, [] { return Behavior<bool>(LkReactive::constantB({true})); });
}

}  // namespace

Ref<ZuUser> HxZuSyncTestUtils::makeFakeZuUser(const Log& log, const Table& info) {
  const std::string id = info["_id"].toText();
  const std::string profileUrl = ZuCatalogUrls::baseServerUrl() + "/v1.0/accounts/" + id;
  Universe::current().process().modules().add(
      "LkOAuth2SessionImp",
      [requests = log.userGetPut, profileUrl, profile = Json::to_string(info)](Module& module) {
        module.functions.emplace("initMessageProcessor",
                                 Function([=](Value) { serve(requests, profileUrl, profile); }));
      });
  ZuAccountService::setCurrentUser(id);
  Ref<ZuUser> user = ZuUser::make(id);
  user->documents().setServerValueP(UserFields::kType, id, info);
  return user;
}

// Uploads and documents.

HxZuSyncCycle::Uploader HxZuSyncTestUtils::makeFakeZuCentralUploadTask(const Log& log) {
  return [uploads =
              log.zuCentralUploads](const ZuCentralUploadTask::Arguments& upload) -> Promise<void> {
    const Outcome result =
        uploads.take(upload.docType + upload.docId, {{"catalogUrl", upload.catalogUrl},
                                                     {"docId", upload.docId},
                                                     {"docType", upload.docType},
                                                     {"uploadStatus", upload.uploadStatus}});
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
