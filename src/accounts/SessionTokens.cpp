#include "accounts/SessionTokens.h"

#include "accounts/HxIvqAppIdentity.h"
#include "accounts/IdentityUrls.h"
#include "accounts/LkKeychainService.h"
#include "accounts/LkOAuth2Impl.h"
#include "accounts/LkOAuth2SessionMessages.h"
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

Outcome tokensIn(const Table& record) {
  if (record.empty()) return Outcome::error(Messages::kNoTokens);
  return Outcome::data(record["access_token"], record["refresh_token"]);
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

SessionTokens::SessionTokens(std::string_view userId) : userId_(userId) {
  changeTokens(Tokens(readPatientlyP(userId_)->mapP(
      [this](const Outcome& stored) { return handleStored(stored); })));
}

Promise<std::string> SessionTokens::accessTokenP() const {
  return tokens_->mapDataP([](std::string access) { return access; });
}

void SessionTokens::changeTokens(const Tokens& tokens) {
  tokens_ = tokens->runUntilDoneP();
  ++generation_;
}

Outcome SessionTokens::handleStored(const Outcome& stored) {
  const Table record = recordIn(stored);
  const Outcome tokens = stored.isData() ? tokensIn(record) : stored;
  if (generation_ > 1) return tokens;  // the user has signed in or out meanwhile
  if (tokens.isData()) {
    Table info = record.copy();
    for (const char* secret : {"access_token", "refresh_token"}) info.set(secret, {});
    if (!info.empty()) userInfo_.set(info);
  } else if (!stored.isData()) {
    log_.error("forcing logout because error occurred reading keychain");
    hasValidLogin_.set(false);
  } else {
    log_.error("no refresh/access token found in keychain result");
    HxTimer::afterDelayP(10)
        ->mapDataP([this] {
          if (generation_ > 1) return;
          log_.warn("forcing logout because no tokens were provided");
          hasValidLogin_.set(false);
        })
        ->runAttachedTo(this);
  }
  return tokens;
}

Running<void> SessionTokens::storeP(const Table& record) {
  hasValidLogin_.set(true);
  return LkKeychainService::writeP(userId_, LkJsonEncoder::encodeZuUploadJson(record));
}

Running<void> SessionTokens::signInP(std::string_view refreshToken, std::string_view accessToken) {
  changeTokens(Outcome::data(accessToken, refreshToken));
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
  changeTokens(Tokens(
      renewed->mapP([this, before = tokens_, mine = generation_ + 1](const Outcome& outcome) {
        return handleRenewed(before, mine, outcome);
      })));
}

/// Returns the tokens of this generation. `before` are those that were to be renewed.
Resolution SessionTokens::handleRenewed(const Tokens& before, unsigned generation,
                                        const Outcome& outcome) {
  // The user may have signed out meanwhile. The sign-out waits for these tokens, to revoke them.
  const bool isCurrent = generation == generation_;
  Table record = outcome.isData() ? outcome[0].tableOrEmpty() : Table();
  if (record["access_token"].isText()) {
    if (!record["refresh_token"].isText()) record.set("refresh_token", before->outcome()[1]);
    if (isCurrent) storeP(record);
    return tokensIn(record);
  }
  if (!isCurrent) return before;
  // The identity service refuses with one of these two. Any other status may come from a proxy.
  const int status = ServiceAnswer(outcome).httpStatus;
  if (status == 400 || status == 401) {
    log_.warn("forcing logout because refreshToken failed");
    forceLogout();
  } else {
    changeTokens(before);  // the next request tries again with these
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

/// Makes the identity service revoke both tokens of a sign-in.
Promise<std::string> revokeP(std::string accessToken) {
  const ServiceAnswer answer = co_await LkOAuth2Impl::sendSecretP(
      identityAddress("/logout", accessToken), {}, {.requestMethod = "GET"});
  if (answer.httpStatus == 200) co_return "done";
  co_return Outcome::error(HxZString::fromZString(
      "$$$/IdentityManagement/LogoutError=Received unexpected response code: ^1\nResponse:^2",
      answer.httpStatus, answer.body().toText()));
}

}  // namespace

Running<std::string> SessionTokens::signOutP() {
  const Tokens ended = tokens_;  // they may still be being read or renewed
  // The user is signed out at once, and may close the app now, or sign in again.
  hasValidLogin_.set(true);
  signOutLocally();
  const auto [accessToken, refreshToken] = co_await ended;
  co_return revokeP(accessToken);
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
