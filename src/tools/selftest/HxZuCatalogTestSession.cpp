#include "tools/selftest/HxZuCatalogTestSession.h"

#include "accounts/IdentityUrls.h"
#include "accounts/LkOAuth2Impl.h"
#include "accounts/TalZuSetup.h"
#include "accounts/ZuAccountService.h"
#include "accounts/ZuCatalogUrls.h"
#include "catalog/ZuCatalogList.h"
#include "core/HxDebugTraceback.h"
#include "net/HxURI.h"
#include "reactive/HxTimer_promises.h"
#include "util/LkIdGenerator.h"

namespace talvo {

namespace {

template <class T, class F>
Promise<T> once(Promise<T>& step, F begin) {
  if (!step) step = begin()->runUntilDoneP();
  return step;
}

Table fakePhoto(const std::string& id, const char* captureDate, const std::string& userId) {
  return {{"_id", id},
          {"_slot", "main"},
          {"type", "asset"},
          {"version", 1},
          {"width", 16},
          {"height", 16},
          {"captureDate", captureDate},
          {"importSource", Table{{"fileCreationDate", "2004-11-02T08:37:24"},
                                 {"fileName", "fakeFile01.jpg"},
                                 {"filePath", "/fake/path/to/fake/file/%"},
                                 {"fileSize", 13493},
                                 {"folder", "/fake/path/to/fake"},
                                 {"folderPath", "/fake/path/to/fake"},
                                 {"importTimestamp", "2013-06-17T15:06:46.643"},
                                 {"importedOnDevice", "HxZuCatalogTestSession"},
                                 {"sha256", std::string(64, 'a')},
                                 {"importedBy", userId}}}};
}

}  // namespace

HxZuCatalogTestSession::HxZuCatalogTestSession()
    : madeAt_(HxDebugTraceback::traceback()), store_(HxDocStore::atPath(":memory:")) {
  addCloseTarget(store_);
  mustClose();
}

void HxZuCatalogTestSession::onClose() {
  if (user_)
    Universe::current().process().print(
        "HxZuCatalogTestSession object missed call to :releaseTestUserP\n\ncreated at " +
        madeAt_.toText({"HxZuCatalogTestSession"}));
  if (user_) user_->close();
}

Promise<std::string> HxZuCatalogTestSession::zuUserIdP() {
  return once(steps_.userId, [this] { return signUpP(); });
}
Promise<std::string> HxZuCatalogTestSession::catalogP() {
  return once(steps_.catalog, [this] { return makeCatalogP(); });
}
Promise<std::string> HxZuCatalogTestSession::catalogWithThreePhotosP() {
  return once(steps_.catalogWithPhotos, [this] { return writePhotosP(); });
}
Promise<Ref<HxSyncAgent>> HxZuCatalogTestSession::zuSyncAgentP(HxZuSyncPeer::Options options) {
  return once(steps_.agent, [=, this] { return makeAgentP(options); });
}
Promise<Ref<HxSyncAgent>> HxZuCatalogTestSession::zuSyncAgentWithMetadataSyncCompletedP(
    HxZuSyncPeer::Options options) {
  return once(steps_.agentAfterExchange, [=, this] { return exchangeP(options); });
}

Promise<std::string> HxZuCatalogTestSession::signUpP() {
  TalZuSetup::setupCredentials();
  const std::string email = testName_ + "-" + LkIdGenerator::uuidInLowercaseHex() + "@example.com";
  const HxURI::Query form{{"username", email},
                          {"password", LkIdGenerator::uuid()},
                          {"first_name", "Test"},
                          {"last_name", testName_}};
  const auto [authUrl, identityUrl] = co_await ZuAccountService::getIvqAuthUrlP();
  const HttpOptions options{
      .requestMethod = "POST",
      .requestHeaders = {{"Content-Type", "application/x-www-form-urlencoded"}},
      .followRedirects = false};
  const auto [page, info] = co_await HxHttpClient::putP(IdentityUrls::createAccountUrl(identityUrl),
                                                        HxURI::buildQueryString(form), options);
  const std::string next = info["Location"].toText();
  const HxURI::Query answer = HxURI::parseQueryString(next.substr(next.find('?') + 1));
  auto code = answer.find("code");
  if (code == answer.end()) co_return Outcome::error("The service has no accounts for tests");
  const auto [tokens, _] = co_await LkOAuth2Impl::fetchIvqTokensP(code->second, identityUrl);
  co_await ZuAccountService::storeNewIvqCredentialsP(tokens["access_token"].toText(),
                                                     tokens["refresh_token"].toText());
  user_ = ZuAccountService::neededUser();
  Universe::current().process().print("Using " + email + " account to run tests");
  co_return user_->id();
}

Promise<std::string> HxZuCatalogTestSession::makeCatalogP() {
  co_await zuUserIdP();
  const auto [id, _] =
      co_await ZuCatalogList::createCatalogP(*user_, {.name = "HxZuCatalogTestSession"});
  co_return id;
}

Promise<std::string> HxZuCatalogTestSession::writePhotosP() {
  const std::string catalogId = co_await catalogP();
  for (const char* date : {"2004-11-02T11:10:09", "2012-05-02T08:07:06", "2001-02-03T04:05:06"}) {
    const std::string id = LkIdGenerator::uuidInLowercaseHex();
    co_await store_->setDocValueP(fakePhoto(id, date, user_->id()));
    photoIds_.set(date, id);
  }
  co_return catalogId;
}

Promise<Ref<HxSyncAgent>> HxZuCatalogTestSession::makeAgentP(HxZuSyncPeer::Options options) {
  const std::string catalogId = co_await catalogWithThreePhotosP();
  auto peer =
      make<HxZuSyncPeer>(HxZuCatalog(ZuCatalogUrls::baseServerUrl(), catalogId, user_), options);
  co_return make<HxSyncAgent>(store_, peer, "zu_TEST");  // the store closes it
}

Promise<Ref<HxSyncAgent>> HxZuCatalogTestSession::exchangeP(HxZuSyncPeer::Options options) {
  const Ref<HxSyncAgent> agent = co_await zuSyncAgentP(options);
  co_await agent->sendUpdatesP();
  co_await HxTimer::afterDelayP(10);
  co_await agent->getChangesP();
  co_return agent;
}

Running<void> HxZuCatalogTestSession::releaseTestUserP() {
  const Ref<ZuUser> user = std::exchange(user_, nullptr);
  steps_ = {};
  close();
  if (!user) co_return;
  const Outcome deleted = co_await settled(user->deleteAccountP());
  static_cast<void>(co_await settled(user->logoutP()));
  user->close();
  co_await deleted;
}

}  // namespace talvo
