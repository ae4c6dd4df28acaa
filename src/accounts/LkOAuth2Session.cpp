#include "accounts/LkOAuth2Session.h"

#include "accounts/LkOAuth2SessionMessages.h"
#include "core/LkLogging.h"
#include "util/LkIdGenerator.h"

namespace talvo {

namespace Messages = LkOAuth2SessionMessages;

namespace {

Log& log() { return LkLogging::log("LkOAuth2Session"); }

/// Logs a request, and who has sent it.
void logRequest(const char* format, std::string_view url, const HttpOptions& options) {
  if (log().level() <= Log::Level::INFO)
    log().info(format, urlForLog(url), options.toLog(), ":traceback:");
}

void logCall(const char* method) { log().info("%s called via %s", method, ":traceback:"); }

}  // namespace

LkOAuth2Session::LkOAuth2Session(std::string_view userId)
    : worker_(make<HxWorkerThread>("LkOAuth2SessionImp", userId)) {
  log().info("Created session ID %s via %s", userId, ":traceback:");
}

HttpDownload LkOAuth2Session::getP(std::string_view url, const HttpOptions& options,
                                   HxHttpClient::Queue queue) {
  logRequest("GET URL %s\n\nargs %s\n\nvia %s", url, options);
  const std::string ticket = options.wantDownloadProgress ? LkIdGenerator::uuid() : "";
  HttpDownload download{worker_->requestP(Messages::getP(url, options, int(queue), ticket)),
                        Behavior<double, double>(LkReactive::constantB({0, 0}))};
  if (!ticket.empty()) download.progressB = worker_->requestB(Messages::progressB(ticket), {0, 0});
  return download;
}

HttpResult LkOAuth2Session::putP(std::string_view url, const Value& data,
                                 const HttpOptions& options) {
  logRequest("PUT URL %s\n\nargs %s\n\nvia %s", url, options);
  return worker_->requestP(Messages::putP(url, data, options));
}

Behavior<bool> LkOAuth2Session::hasValidLoginB() {
  logCall("hasValidLoginB");
  if (!hasValidLoginB_) {
    hasValidLoginB_ = worker_->requestB(Messages::hasValidLoginB(), {true});
    addCloseTarget(hasValidLoginB_.get());
  }
  return hasValidLoginB_->relayB();
}

Behavior<Table> LkOAuth2Session::userInfoB() {
  logCall("userInfoB");
  if (!userInfoB_) {
    userInfoB_ = worker_->requestB(Messages::userInfoB(), {Table()});
    addCloseTarget(userInfoB_.get());
  }
  return userInfoB_->relayB();
}

bool LkOAuth2Session::isWithoutTokens(const Outcome& outcome) {
  if (!outcome.isError()) return false;
  const std::string message = outcome.message();
  return message == Messages::kNoTokens || message == Messages::kLoggedOut;
}

Promise<std::string> LkOAuth2Session::getAccessTokenP() {
  logCall("getAccessTokenP");
  return worker_->requestP(Messages::getAccessTokenP());
}

Promise<std::string, std::string, Value, Value> LkOAuth2Session::exchangeAccessTokenP() {
  logCall("exchangeAccessTokenP");
  return worker_->requestP(Messages::exchangeAccessTokenP());
}

Running<void> LkOAuth2Session::storeTokensP(std::string_view refreshToken,
                                            std::string_view accessToken) {
  logCall("storeTokensP");
  return worker_->requestP(Messages::storeTokensP(refreshToken, accessToken))->runUntilDoneP();
}

Running<std::string> LkOAuth2Session::logoutP() {
  logCall("logoutP");
  return worker_->requestP(Messages::logoutP())->runUntilDoneP();
}

Running<void> LkOAuth2Session::simulateForcedLogoutP() {
  logCall("simulateForcedLogoutP");
  return worker_->requestP(Messages::simulateForcedLogoutP())->runUntilDoneP();
}

AnyPromise LkOAuth2Session::DEBUG_dumpCoverageP(const std::string& folder) {
  logCall("DEBUG_dumpCoverageP");
  return worker_->requestP("DEBUG_dumpCoverageP", {folder})->runUntilDoneP();
}

}  // namespace talvo
