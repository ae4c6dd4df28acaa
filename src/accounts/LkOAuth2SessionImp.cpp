// The worker of a user's session: it has the tokens, and sends what the user asks of the service.

#include "accounts/HxIvqAppIdentity.h"
#include "accounts/IdentityUrls.h"
#include "accounts/LkKeychainService.h"
#include "accounts/LkOAuth2Impl.h"
#include "accounts/LkOAuth2Session.h"
#include "accounts/LkOAuth2SessionMessages.h"
#include "accounts/ServiceError.h"
#include "accounts/ZuCatalogUrls.h"
#include "core/HxArguments_uuid.h"
#include "core/LkLogging.h"
#include "core/LkTableUtils.h"
#include "core/ModuleRegistry.h"
#include "net/HxURI.h"
#include "platform/HxLocalizationUtils.h"
#include "reactive/HxTimer_promises.h"
#include "runtime/HxZString.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "util/LkJsonDecoder.h"
#include "util/LkJsonEncoder.h"
#include "util/LkPrefs.h"

namespace talvo {

namespace {

namespace Messages = LkOAuth2SessionMessages;
using Messages::Result;

/// The access token, and the one that renews it.
using Tokens = Promise<std::string, std::string>;

/// So often a request is sent at most, when the service refuses its tokens.
constexpr int kTries = 3;

class Session final : public Closeable {
 public:
  explicit Session(std::string_view userId) : userId_(userId) {
    changeTokens(
        Tokens(LkKeychainService::readP(userId)->mapP([this](const Outcome& outcome) -> Resolution {
          if (generation_ != 1) return tokens_;  // somebody has signed in meanwhile
          return tokensOf(outcome);
        })));
  }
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
    onMessage(Messages::hasValidLoginB, [self] { return self->hasValidLogin_->relayB(); });
    onMessage(Messages::userInfoB, [self] { return self->userInfo_->relayB(); });
    onMessage(Messages::getAccessTokenP, [self] {
      return self->tokens_->mapDataP([](std::string access) { return access; });
    });
    onMessageNoCancel(Messages::exchangeAccessTokenP, [self] { return self->exchangeP(); });
    onMessageNoCancel(Messages::storeTokensP, [self](Text refreshToken, Text accessToken) {
      ++self->signIns_;
      return self->storeP({{"access_token", accessToken}, {"refresh_token", refreshToken}});
    });
    onMessageNoCancel(Messages::logoutP, [self] { return self->logoutP(); });
    onMessageNoCancel(Messages::simulateForcedLogoutP, [self] {
      self->log_.info("simulate forced logout");
      self->forceLogout();
    });
  }

 private:
  // The tokens.

  void changeTokens(const Tokens& tokens) {
    tokens_ = tokens->runUntilDoneP();
    ++generation_;
  }

  Outcome tokensOf(const Outcome& kept) {
    if (!kept.isData()) {
      log_.error("forcing logout because error occurred reading keychain");
      hasValidLogin_.set(false);
      return kept;
    }
    if (kept[0].isText()) {
      const Table record = recordIn(kept[0]);
      // So they were kept once.
      const bool isOld = record["access"].isText() && record["refresh"].isText();
      const Value access = record[isOld ? "access" : "access_token"];
      const Value refresh = record[isOld ? "refresh" : "refresh_token"];
      if (access.isText() && refresh.isText()) {
        showUserInfo(record);
        return Outcome::data(access, refresh);
      }
    }
    log_.warn("no refresh/access token found in keychain result");
    HxTimer::afterDelayP(10)
        ->mapDataP([this] {
          if (generation_ == 1) {
            log_.warn("forcing logout because no tokens were provided");
            hasValidLogin_.set(false);
          }
        })
        ->runAttachedTo(this);
    return Outcome::error(Messages::kNoTokens);
  }

  /// Empty when it can't be read: like somebody without tokens, that user has to sign in again.
  static Table recordIn(const Value& kept) {
    try {
      const Value decoded = LkJsonDecoder::decodeWebSafeJson_stripNull(kept);
      if (decoded.isTable()) return decoded.table();
    } catch (const Error&) {
    }
    return {};
  }

  void showUserInfo(Table record) {
    for (const char* secret : {"access", "refresh", "access_token", "refresh_token"})
      record.set(secret, {});
    if (!LkTableUtils::deepEquals(userInfo_->valueNow(), record)) userInfo_.set(record);
  }

  Running<void> storeP(const Table& record) {
    changeTokens(Outcome::data(record["access_token"], record["refresh_token"]));
    hasValidLogin_.set(true);
    return LkKeychainService::writeP(userId_, LkJsonEncoder::encodeZuUploadJson(record));
  }

  void signOutLocally() {
    LkKeychainService::deleteP(userId_);
    userInfo_.set(Table());
    changeTokens(Outcome::error(Messages::kLoggedOut));
  }
  void forceLogout() {
    hasValidLogin_.set(false);
    signOutLocally();
  }

  // Requests.

  using Send = std::function<HttpResult(const HttpOptions&)>;

  AnyPromise sendP(const std::string& url, const HttpOptions& options, const Send& send,
                   int tries = kTries) {
    const std::string origin = originOf(url);
    const bool isOurs = origin == originOf(ZuCatalogUrls::baseServerUrl()) ||
                        origin == originOf(ZuCatalogUrls::baseAdminServerUrl());
    if (!isOurs) return send(withHeaders(options, ""))->mapP(resultFor(options));
    return tokens_->mapDataP(
        [=, this, used = generation_](std::string access, std::string refresh) {
          HttpOptions complete = withHeaders(options, access);
          complete.returnHttpErrorsAsData = true;
          return AnyPromise(send(complete)->mapP([=, this](const Outcome& outcome) -> Resolution {
            if (!outcome.isData() || outcome[1].table()["status_code"] != "401" || tries == 1)
              return resultFor(options)(outcome);
            // The first to be refused renews the tokens; the others wait for that.
            if (generation_ == used) renewTokens(refresh, outcome[1].table());
            return sendP(url, options, send, tries - 1);
          }));
        });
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
    auto& localization = Universe::current().process().use<HxLocalizationUtils>();
    const std::string locale = localization.getLocaleId();
    if (locale.empty()) {
      log_.error("No locale id available in LkOAuth2SessionImp");
      return localization.getLanguageCode();
    }
    return acceptLanguage_ = locale + ", " + localization.getLanguageCode() + ";q=0.8";
  }

  /// What the caller gets for an answer, whose status may be an error.
  static std::function<Resolution(const Outcome&)> resultFor(const HttpOptions& options) {
    return [=](const Outcome& outcome) -> Resolution {
      if (!outcome.isData()) return outcome;
      const Value& info = outcome[1];
      const std::string status(info.table()["status_code"].text());
      if (status == "403" && options.compositeErrorData)
        if (auto text = compositeError(status, outcome[0])) return Outcome::error(*text, info);
      if (status < "400" || options.returnHttpErrorsAsData) return outcome;
      if (options.returnHttpErrorsAsStatusCode) return Outcome::error(status);
      return Outcome("error", outcome.values());
    };
  }

  /// "403,4999,https://...": status, code, and where there is a newer app.
  static std::optional<std::string> compositeError(const std::string& status, const Value& body) {
    const ServiceError error(body);
    if (!error.code) return std::nullopt;
    Value link;
    if (error.code == ServiceError::kForceUpdate)
      link = LkTableUtils::derefOpt(error.record, "links", "/rels/client_app", "href");
    return status + "," + std::to_string(*error.code) + "," +
           (link.isText() ? std::string(link.text()) : "");
  }

  void renewTokens(const std::string& refreshToken, const Table& refusal) {
    AnyPromise renewed = renewP(refreshToken, identityUrlOf(refusal));
    changeTokens(Tokens(renewed->mapP(
        [this, lastGood = tokens_, mine = generation_ + 1](const Outcome& outcome) -> Resolution {
          if (generation_ != mine) return tokens_;  // somebody has signed in or out meanwhile
          return takeRenewed(lastGood, outcome);
        })));
  }

  /// The identity service that the cloud service names.
  static std::string identityUrlOf(const Table& info) {
    auto authUrl = IdentityUrls::authUrlIn(info);
    auto base = authUrl ? IdentityUrls::baseOf(*authUrl) : std::nullopt;
    if (!base) throw Error("refreshRequestP: authHeader did not contain a valid URL");
    return *base;
  }

  AnyPromise renewP(const std::string& refreshToken, const std::string& identityUrl) {
    const auto [clientId, clientSecret] = HxIvqAppIdentity::getClientIdAndSecret();
    return LkOAuth2Impl::sendSecretP(
               identityUrl + "/token",
               HxURI::buildQueryString({{"grant_type", "refresh_token"},
                                        {"refresh_token", refreshToken},
                                        {"client_id", clientId},
                                        {"client_secret", clientSecret}}),
               {.requestMethod = "POST",
                .requestHeaders = {{"Content-Type", "application/x-www-form-urlencoded"}}})
        ->mapP(&LkJsonDecoder::decodeWebSafeJson_stripNullP);
  }

  Resolution takeRenewed(const Tokens& lastGood, const Outcome& outcome) {
    if (outcome.isData() && outcome[0].isTable()) {
      Table record = outcome[0].table();
      if (record["access_token"].isText()) {
        if (!record["refresh_token"].isText()) record.set("refresh_token", lastGood->outcome()[1]);
        storeP(record);
        return tokens_;
      }
    }
    const Value status = outcome[1].isTable() ? outcome[1].table()["status_code"] : Value();
    // So the identity service refuses. Any other refusal may be a proxy's.
    if (status == "400" || status == "401") {
      log_.warn("forcing logout because refreshToken failed");
      forceLogout();
    } else {
      changeTokens(lastGood);  // with which the next request tries again
    }
    // Without the info: a caller would take its status for that of the request.
    return Outcome::error(outcome.isData() ? "missing access_token" : outcome.message());
  }

  // Signing out, and other services.

  std::string identityAddress(const char* path, const std::string& accessToken) const {
    const Value base = LkPrefs::get("ivqBaseUrl");
    if (!base.isText() || base.text().empty())
      throw Error("LkOAuth2SessionImp: the identity service isn't known");
    const auto [clientId, clientSecret] = HxIvqAppIdentity::getClientIdAndSecret();
    return std::string(base.text()) + path + "?" +
           HxURI::buildQueryString({{"client_id", clientId},
                                    {"client_secret", clientSecret},
                                    {"access_token", accessToken}});
  }

  AnyPromise logoutP() {
    hasValidLogin_.set(true);
    return tokens_->mapP([this, signIns = signIns_](const Outcome& tokens) -> Resolution {
      // A renewal may have taken so long that the user has signed in again meanwhile.
      if (signIns_ != signIns) return Outcome::data("done");
      signOutLocally();
      if (!tokens.isData()) return tokens;
      return LkOAuth2Impl::sendSecretP(identityAddress("/logout", std::string(tokens[0].text())),
                                       {}, {.requestMethod = "GET"})
          ->mapDataP([](Ref<DataBlob> body, Table info) {
            if (info["status_code"] == "200") return Outcome::data("done");
            return Outcome::error(HxZString::fromZString(
                "$$$/IdentityManagement/LogoutError=Received unexpected response code: "
                "^1\nResponse:^2",
                info["status_code"], body->toText()));
          });
    });
  }

  AnyPromise exchangeP() {
    return tokens_->mapDataP([this](std::string accessToken) {
      const auto [clientId, clientSecret] = HxIvqAppIdentity::getClientIdAndSecret();
      return LkOAuth2Impl::sendSecretP(
                 identityAddress("/exchange/access_token", accessToken),
                 LkJsonEncoder::encodeWebSafeJson(Table{{"client_id", clientId},
                                                        {"client_secret", clientSecret},
                                                        {"access_token", accessToken}}),
                 {.requestMethod = "POST",
                  .requestHeaders = {{"Content-Type", "application/json"},
                                     {"Accept", "application/json"}}})
          ->mapDataP([](Ref<DataBlob> body, Table info) {
            if (info["status_code"] != "200") return Outcome::error(body->toText());
            Table answer = LkJsonDecoder::decodeWebSafeJson_stripNull(Value(body)).table();
            for (const char* service : {"facebook", "google"}) {
              const Value& token = answer[std::string(service) + "_token"];
              if (token.isTrue())
                return Outcome::data(service, token, answer["expires_at"], answer["scope"]);
            }
            return Outcome::error(answer["error"].toText());
          });
    });
  }

  // Progress, for those who hold a ticket.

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

  const std::string userId_;
  Log& log_ = LkLogging::log("OAuth2SessionImp");
  Tokens tokens_;
  unsigned generation_ = 0;  // of the tokens
  unsigned signIns_ = 0;
  Variable<Table> userInfo_{Table()};
  Variable<bool> hasValidLogin_{true};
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
