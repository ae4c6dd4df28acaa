#pragma once

// The tokens of one user, for the worker of the user's session (LkOAuth2Session.h). They are stored
// in the device's keychain, and the identity service renews and revokes them.

#include "accounts/ServiceAnswer.h"
#include "core/LkLogging.h"
#include "reactive/LkPromises.h"
#include "reactive/LkReactive.h"

namespace talvo {

class SessionTokens final : public Closeable {
 public:
  explicit SessionTokens(std::string_view userId);
  std::string_view className() const noexcept override { return "SessionTokens"; }

  /// Returns the access token. Waits for a renewal that is in progress.
  Promise<std::string> accessTokenP() const;
  /// A number that grows whenever the tokens change, so that a request knows with which ones it was
  /// sent.
  unsigned generation() const noexcept { return generation_; }
  /// Renews the tokens after the service has refused those of this generation. Does nothing if they
  /// have changed since.
  void renew(unsigned generation, const ServiceAnswer& refusal);

  Running<void> signInP(std::string_view refreshToken, std::string_view accessToken);
  Running<std::string> signOutP();
  /// Ends the session although the user hasn't signed out: the user has to sign in again.
  void forceLogout();
  /// The user's token at another service: that service's name, the token, when it expires, and its
  /// scope.
  using OtherToken = Promise<std::string, std::string, Value, Value>;
  OtherToken exchangeP();

  Behavior<bool> hasValidLoginB() const { return hasValidLogin_->relayB(); }
  /// What the identity service has sent together with the tokens, as the keychain had it when this
  /// object was made. Empty if there was nothing, and after a sign-out.
  Behavior<Table> userInfoB() const { return userInfo_->relayB(); }

 private:
  /// The access token, and the refresh token that renews it.
  using Tokens = Promise<std::string, std::string>;

  void changeTokens(const Tokens& tokens);
  Outcome handleStored(const Outcome& stored);
  Running<void> storeP(const Table& record);
  void signOutLocally();
  Resolution handleRenewed(const Tokens& before, unsigned generation, const Outcome& outcome);

  const std::string userId_;
  Log& log_ = LkLogging::log("OAuth2SessionImp");
  Tokens tokens_;
  unsigned generation_ = 0;
  Variable<Table> userInfo_{Table()};
  Variable<bool> hasValidLogin_{true};
};

}  // namespace talvo
