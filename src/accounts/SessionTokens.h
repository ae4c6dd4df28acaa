#pragma once

// The tokens of one user, for the worker of the user's session (LkOAuth2Session.h): keeps them in
// the device's keychain, has the identity service renew them, and ends them there.

#include "accounts/ServiceAnswer.h"
#include "core/LkLogging.h"
#include "reactive/LkPromises.h"
#include "reactive/LkReactive.h"

namespace talvo {

class SessionTokens final : public Closeable {
 public:
  explicit SessionTokens(std::string_view userId);
  std::string_view className() const noexcept override { return "SessionTokens"; }

  /// Waits for a renewal that is under way.
  Promise<std::string> accessTokenP() const;
  /// Counts the changes of the tokens, so that a request can say with which ones it was sent.
  unsigned generation() const noexcept { return generation_; }
  /// The service has refused the tokens of this generation. The first request that says so renews
  /// them; the others only have to ask for the new ones.
  void renew(unsigned generation, const ServiceAnswer& refusal);

  Running<void> signInP(std::string_view refreshToken, std::string_view accessToken);
  Running<std::string> signOutP();
  /// The user has to sign in again, though nobody signed out.
  void forceLogout();
  /// The user's token at another service: its name, the token, when it ends, its scope.
  using OtherToken = Promise<std::string, std::string, Value, Value>;
  OtherToken exchangeP();

  Behavior<bool> hasValidLoginB() const { return hasValidLogin_->relayB(); }
  /// What came with the tokens.
  Behavior<Table> userInfoB() const { return userInfo_->relayB(); }

 private:
  /// The access token, and the one that renews it.
  using Tokens = Promise<std::string, std::string>;

  void changeTokens(const Tokens& tokens);
  Outcome takeKept(const Outcome& kept);
  void showUserInfo(Table record);
  Running<void> storeP(const Table& record);
  void signOutLocally();
  Resolution takeRenewed(const Tokens& lastGood, const Outcome& outcome);

  const std::string userId_;
  Log& log_ = LkLogging::log("OAuth2SessionImp");
  Tokens tokens_;
  unsigned generation_ = 0;
  unsigned signIns_ = 0;
  /// The access token of a sign-in that another one has replaced while it was read or renewed.
  Value replaced_;
  Variable<Table> userInfo_{Table()};
  Variable<bool> hasValidLogin_{true};
};

}  // namespace talvo
