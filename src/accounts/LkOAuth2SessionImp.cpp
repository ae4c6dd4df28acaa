// The worker of a user's session. It sends the user's requests to the service.

#include "accounts/LkOAuth2Session.h"
#include "accounts/LkOAuth2SessionMessages.h"
#include "accounts/SessionTokens.h"
#include "accounts/ZuCatalogUrls.h"
#include "core/HxArguments_uuid.h"
#include "core/LkLogging.h"
#include "core/LkTableUtils.h"
#include "core/ModuleRegistry.h"
#include "platform/HxLocalizationUtils.h"
#include "runtime/workers/HxRequestDispatcher.h"

namespace talvo {

namespace {

namespace Messages = LkOAuth2SessionMessages;

/// How often a request is sent at most if the service refuses its tokens.
constexpr int kTries = 3;

class Session final : public Object {
 public:
  explicit Session(std::string_view userId) : tokens_(make<SessionTokens>(userId)) {}
  std::string_view className() const noexcept override { return "LkOAuth2SessionImp"; }

  void answerMessages() {
    using HxRequestDispatcher::onMessage;
    using HxRequestDispatcher::onMessageNoCancel;
    using Text = std::string_view;
    Ref<Session> self(this);
    onMessage(Messages::getP,
              [self](std::string url, HttpOptions options, int queue, std::string ticket) {
                return self->sendP(url, options, [=](const HttpOptions& complete) -> HttpResult {
                  HttpDownload download =
                      HxHttpClient::getP(url, complete, static_cast<HxHttpClient::Queue>(queue));
                  if (!ticket.empty()) self->showProgress(ticket, download);
                  return download;
                });
              });
    onMessageNoCancel(Messages::putP, [self](std::string url, Value data, HttpOptions options) {
      return self->sendP(url, options, [=](const HttpOptions& complete) {
        return HxHttpClient::putP(url, data, complete);
      });
    });
    onMessage(Messages::progressB, [self](std::string ticket) {
      return Behavior<double, double>(self->progressOf(ticket)->relayB(true));
    });
    onMessage(Messages::hasValidLoginB, [self] { return self->tokens_->hasValidLoginB(); });
    onMessage(Messages::userInfoB, [self] { return self->tokens_->userInfoB(); });
    onMessage(Messages::getAccessTokenP, [self] { return self->tokens_->accessTokenP(); });
    onMessageNoCancel(Messages::exchangeAccessTokenP,
                      [self] { return self->tokens_->exchangeP(); });
    onMessageNoCancel(Messages::storeTokensP, [self](Text refreshToken, Text accessToken) {
      return self->tokens_->signInP(refreshToken, accessToken);
    });
    onMessageNoCancel(Messages::logoutP, [self] { return self->tokens_->signOutP(); });
    onMessageNoCancel(Messages::simulateForcedLogoutP, [self] {
      self->log_.info("simulate forced logout");
      self->tokens_->forceLogout();
    });
  }

 private:
  using Send = std::function<HttpResult(const HttpOptions&)>;

  /// Sends a request. If the service refuses the tokens, renews them and tries again.
  HttpResult sendP(std::string url, HttpOptions options, Send send) {
    const std::string origin = originOf(url);
    const bool isOurs = origin == originOf(ZuCatalogUrls::baseServerUrl()) ||
                        origin == originOf(ZuCatalogUrls::baseAdminServerUrl());
    if (!isOurs) co_return resultOf(co_await settled(send(withHeaders(options, ""))), options);
    for (int tries = 1;; tries++) {
      const unsigned used = tokens_->generation();
      const std::string access = co_await tokens_->accessTokenP();
      HttpOptions complete = withHeaders(options, access);
      complete.returnHttpErrorsAsData = true;
      const ServiceAnswer answer = co_await settled(send(complete));
      if (answer.httpStatus != 401 || tries == kTries) co_return resultOf(answer, options);
      tokens_->renew(used, answer);
    }
  }

  HttpOptions withHeaders(HttpOptions options, const std::string& accessToken) {
    options.requestHeaders.remove("Authorization");
    options.requestHeaders.remove("x-token-ttl");
    if (!accessToken.empty()) options.requestHeaders.add("Authorization", "Bearer " + accessToken);
    options.requestHeaders.add("Accept-Language", acceptLanguage());
    return options;
  }

  std::string acceptLanguage() {
    if (!acceptLanguage_.empty()) return acceptLanguage_;
    auto& localization = Universe::current().process().platform<HxLocalizationUtils>();
    const std::string locale = localization.getLocaleId();
    if (locale.empty()) {
      log_.error("No locale id available in LkOAuth2SessionImp");
      return localization.getLanguageCode();
    }
    return acceptLanguage_ = locale + ", " + localization.getLanguageCode() + ";q=0.8";
  }

  /// Turns a response into the caller's result. An error status becomes what the options ask for.
  static Outcome resultOf(const ServiceAnswer& answer, const HttpOptions& options) {
    if (!answer.isData()) return answer;
    if (answer.httpStatus == 403 && options.compositeErrorData)
      if (auto text = compositeError(answer)) return Outcome::error(*text, answer.info());
    if (answer.httpStatus < 400 || options.returnHttpErrorsAsData) return answer;
    if (options.returnHttpErrorsAsStatusCode) return Outcome::error(answer.reason());
    return Outcome("error", answer.values());
  }

  /// Returns a text such as "403,4999,https://...": the status, the code, and a link to a newer
  /// app.
  static std::optional<std::string> compositeError(const ServiceAnswer& answer) {
    const ServiceError error = answer.serviceError();
    if (!error.code) return std::nullopt;
    Value link;
    if (error.code == ServiceError::kForceUpdate)
      link = LkTableUtils::derefOpt(error.record, "links", "/rels/client_app", "href");
    return answer.reason() + "," + std::to_string(*error.code) + "," + link.textOrEmpty();
  }

  // The progress of downloads, by ticket.

  VariableBehavior progressOf(const std::string& ticket) {
    if (auto known = progress_.find(ticket)) return VariableBehavior(known.get());
    VariableBehavior made = LkReactive::variableB({0, 0});
    progress_.set(ticket, made.get());
    return made;
  }
  void showProgress(const std::string& ticket, const HttpDownload& download) {
    download.progressB->onDataB([shown = progressOf(ticket)](double received, double total) {
      shown->set({received, total});
    });
  }

  const Ref<SessionTokens> tokens_;
  Log& log_ = LkLogging::log("OAuth2SessionImp");
  std::string acceptLanguage_;
  WeakRegistry<std::string, VariableNode> progress_;
};

}  // namespace

void LkOAuth2Session::addWorkerTo(ModuleRegistry& registry) {
  registry.add("LkOAuth2SessionImp", [](Module& module) {
    module.functions.emplace("initMessageProcessor", Function([](Uuid userId) {
                               make<Session>(userId)->answerMessages();
                             }));
    HxRequestDispatcher::enableDiagnosticLogForRequestStats();
  });
}

}  // namespace talvo
