#include "accounts/SessionTokens.h"

#include "accounts/HxIvqAppIdentity.h"
#include "accounts/IdentityUrls.h"
#include "accounts/LkKeychainService.h"
#include "accounts/LkOAuth2Impl.h"
#include "accounts/LkOAuth2SessionMessages.h"
#include "accounts/ZuAccountService.h"
#include "core/LkTableUtils.h"
#include "net/HxURI.h"
#include "reactive/HxTimer_promises.h"
#include "runtime/HxZString.h"
#include "util/LkJsonDecoder.h"
#include "util/LkJsonEncoder.h"
#include "util/LkPrefs.h"

namespace talvo {

namespace Messages = LkOAuth2SessionMessages;

namespace {

/// Returns what the keychain has of the user. Returns an empty table if a token is missing or the
/// keychain can't be read. The user then has to sign in again.
Table recordIn(const Outcome& stored) {
  Table record;
  try {
    if (stored.isData() && stored[0].isText())
      record = LkJsonDecoder::decodeWebSafeJson_stripNull(stored[0]).tableOrEmpty();
  } catch (const Error&) {
  }
  // Earlier releases have stored the tokens under these names.
  if (record["access"].isText() && record["refresh"].isText())
    for (const char* token : {"access", "refresh"}) {
      record.set(std::string(token) + "_token", record[token]);
      record.set(token, {});
    }
  const bool isWhole = record["access_token"].isText() && record["refresh_token"].isText();
  return isWhole ? record : Table();
}

/// Reads what the keychain has of the user. While it can't be read, such as before somebody has
/// unlocked the device, tries again for ten seconds.
Promise<std::optional<std::string>> readPatientlyP(std::string userId) {
  for (int i = 0; i < 10; i++) {
    const Outcome stored = co_await settled(LkKeychainService::readP(userId));
    if (!stored.isError()) co_return stored;
    co_await HxTimer::afterDelayP(1);
  }
  co_return LkKeychainService::readP(userId);
}

}  // namespace

SessionTokens::SessionTokens(std::string_view userId) : userId_(userId) { readStored(); }

void SessionTokens::readStored() {
  changeTokens(Tokens(readPatientlyP(userId_)->mapP(
      [this, mine = generation_ + 1](const Outcome& stored) -> Resolution {
        if (generation_ == mine) return handleStored(stored);
        // The user has signed in again meanwhile.
        replaced_ = recordIn(stored)["access_token"];
        return tokens_;
      })));
}

Promise<std::string> SessionTokens::accessTokenP() const {
  return tokens_->mapDataP([](std::string access) { return access; });
}

void SessionTokens::changeTokens(const Tokens& tokens) {
  tokens_ = tokens->runUntilDoneP();
  ++generation_;
}

Outcome SessionTokens::handleStored(const Outcome& stored) {
  auto laterUnlessChanged = [this](auto action) {
    HxTimer::afterDelayP(10)
        ->mapDataP([this, action, mine = generation_] {
          if (generation_ == mine) action();
        })
        ->runAttachedTo(this);
  };
  if (!stored.isData()) {
    if (hasValidLogin_->valueNow() == true)
      log_.error("forcing logout because error occurred reading keychain");
    hasValidLogin_.set(false);
    laterUnlessChanged([this] { readStored(); });
    return stored;
  }
  const Table record = recordIn(stored);
  if (!record.empty()) {
    updateUserInfo(record.copy());
    hasValidLogin_.set(true);
    return Outcome::data(record["access_token"], record["refresh_token"]);
  }
  // Others, such as the owner of a shared library, have never signed in on this device.
  const bool hadSignedIn = ZuAccountService::getCurrentUserId() == userId_;
  if (hadSignedIn) log_.error("no refresh/access token found in keychain result");
  laterUnlessChanged([this, hadSignedIn] {
    if (hadSignedIn) log_.warn("forcing logout because no tokens were provided");
    hasValidLogin_.set(false);
  });
  return Outcome::error(Messages::kNoTokens);
}

void SessionTokens::updateUserInfo(Table record) {
  for (const char* secret : {"access_token", "refresh_token"}) record.set(secret, {});
  if (!LkTableUtils::deepEquals(userInfo_->valueNow(), record)) userInfo_.set(record);
}

Running<void> SessionTokens::storeP(const Table& record) {
  changeTokens(Outcome::data(record["access_token"], record["refresh_token"]));
  hasValidLogin_.set(true);
  return LkKeychainService::writeP(userId_, LkJsonEncoder::encodeZuUploadJson(record));
}

Running<void> SessionTokens::signInP(std::string_view refreshToken, std::string_view accessToken) {
  ++signIns_;
  return storeP({{"access_token", accessToken}, {"refresh_token", refreshToken}});
}

void SessionTokens::signOutLocally() {
  LkKeychainService::deleteP(userId_);
  userInfo_.set(Table());
  changeTokens(Outcome::error(Messages::kLoggedOut));
}

void SessionTokens::forceLogout() {
  hasValidLogin_.set(false);
  signOutLocally();
}

// Renewing tokens.

namespace {

/// Returns the base URL of the identity service that the cloud service names.
std::string identityUrlOf(const ServiceAnswer& refusal) {
  if (refusal.header("WWW-Authenticate").isAbsent())
    throw Error("refreshRequestP: missing authHeader parameter");
  auto authUrl = IdentityUrls::authUrlIn(refusal.info().table());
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

}  // namespace

void SessionTokens::renew(unsigned generation, const ServiceAnswer& refusal) {
  if (generation != generation_) return;
  AnyPromise renewed = renewP(tokens_->outcome()[1].toText(), identityUrlOf(refusal));
  changeTokens(Tokens(renewed->mapP(
      [this, lastGood = tokens_, mine = generation_ + 1](const Outcome& outcome) -> Resolution {
        if (generation_ == mine) return handleRenewed(lastGood, outcome);
        // The user has signed in or out meanwhile.
        replaced_ = LkTableUtils::derefOpt(outcome[0], "access_token");
        if (!replaced_.isText()) replaced_ = lastGood->outcome()[0];
        return tokens_;
      })));
}

Resolution SessionTokens::handleRenewed(const Tokens& lastGood, const Outcome& outcome) {
  if (outcome.isData() && outcome[0].isTable()) {
    Table record = outcome[0].table();
    if (record["access_token"].isText()) {
      if (!record["refresh_token"].isText()) record.set("refresh_token", lastGood->outcome()[1]);
      storeP(record);
      return tokens_;
    }
  }
  // The identity service refuses with one of these two. Any other status may come from a proxy, as
  // does a page for people.
  const ServiceAnswer answer(outcome);
  const bool isPage = HxHttpClient::responseMatchesContentType(answer.info(), "text/html");
  if ((answer.httpStatus == 400 || answer.httpStatus == 401) && !isPage) {
    log_.warn("forcing logout because refreshToken failed");
    forceLogout();
  } else {
    changeTokens(lastGood);  // the next request tries again with these
  }
  // The info is left out, because a caller would mistake its status for that of the request.
  return Outcome::error(outcome.isData() ? "missing access_token" : outcome.message());
}

// Signing out, and other services.

namespace {

std::string identityAddress(const char* path, const std::string& accessToken) {
  const Value base = LkPrefs::get("ivqBaseUrl");
  if (!base.isText() || base.text().empty())
    throw Error("LkOAuth2SessionImp: the identity service isn't known");
  const auto [clientId, clientSecret] = HxIvqAppIdentity::getClientIdAndSecret();
  return std::string(base.text()) + path + "?" +
         HxURI::buildQueryString({{"client_id", clientId},
                                  {"client_secret", clientSecret},
                                  {"access_token", accessToken}});
}

HttpResult requestRevocationP(const std::string& accessToken) {
  constexpr double kPatience = 15;  // seconds; the person waits for it
  const std::string address = identityAddress("/logout", accessToken);
  return LkOAuth2Impl::sendSecretP(address, {}, {.requestMethod = "GET", .timeout = kPatience});
}

/// Makes the identity service revoke both tokens of a sign-in.
Promise<std::string> revokeP(std::string accessToken) {
  const Value known = LkPrefs::get("ivqBaseUrl");
  ServiceAnswer answer = co_await settled(requestRevocationP(accessToken));
  if (answer.httpStatus == 0 && answer.isSurelyNotStored()) {
    // No server was reached. The identity service may have moved since the user signed in.
    const Outcome found = co_await settled(ZuAccountService::getIvqAuthUrlP());
    if (found.isData() && found[1] != known)
      answer = co_await settled(requestRevocationP(accessToken));
  }
  if (!answer.isData()) co_return answer;
  if (answer.httpStatus == 200) co_return "done";
  co_return Outcome::error(HxZString::fromZString(
      "$$$/IdentityManagement/LogoutError=Received unexpected response code: ^1\nResponse:^2",
      answer.httpStatus, answer.body().toText()));
}

}  // namespace

Running<std::string> SessionTokens::signOutP() {
  const unsigned signIns = signIns_;
  LkKeychainService::deleteP(userId_);  // at once, because the user may close the app
  // The tokens may still be being read or renewed. A renewal that fails keeps the previous tokens,
  // or has signed the user out itself.
  (void)co_await settled(tokens_);
  const Outcome tokens = co_await settled(tokens_);
  if (signIns_ != signIns) {
    // This took so long that the user has signed in again. Only the earlier sign-in ends.
    const Value earlier = std::exchange(replaced_, {});
    if (!earlier.isText()) co_return "done";
    co_return revokeP(earlier.toText());
  }
  hasValidLogin_.set(true);
  signOutLocally();
  if (!tokens.isData()) co_return tokens;
  co_return revokeP(tokens[0].toText());
}

SessionTokens::OtherToken SessionTokens::exchangeP() {
  const auto [accessToken, refreshToken] = co_await tokens_;
  const auto [clientId, clientSecret] = HxIvqAppIdentity::getClientIdAndSecret();
  const Table request{
      {"client_id", clientId}, {"client_secret", clientSecret}, {"access_token", accessToken}};
  const HttpOptions options{
      .requestMethod = "POST",
      .requestHeaders = {{"Content-Type", "application/json"}, {"Accept", "application/json"}}};
  const ServiceAnswer answer =
      co_await LkOAuth2Impl::sendSecretP(identityAddress("/exchange/access_token", accessToken),
                                         LkJsonEncoder::encodeWebSafeJson(request), options);
  if (answer.httpStatus != 200) co_return Outcome::error(answer.body().toText());
  const Table record = LkJsonDecoder::decodeWebSafeJson_stripNull(answer.body()).table();
  for (const char* service : {"facebook", "google"}) {
    const Value& token = record[std::string(service) + "_token"];
    if (token.isText()) co_return {service, token.toText(), record["expires_at"], record["scope"]};
  }
  co_return Outcome::error(record["error"].toText());
}

}  // namespace talvo
