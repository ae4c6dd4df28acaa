#pragma once

// Sends the requests of a signed-in user to the cloud service, from any thread. The worker of the
// user's session adds the access token, renews it when the service refuses it, and keeps both
// tokens in the device's keychain. All sessions of one user share this worker, so one renewal
// serves them all.
//
//   auto session = make<LkOAuth2Session>(userId);
//   session->getP(url)->mapDataP([](Ref<DataBlob> body, Table info) { ... });
//
// Only the service itself gets the token: a request to any other address goes out without one.

#include "net/HxHttpClient.h"
#include "runtime/workers/HxWorkerThread.h"

namespace talvo {

class ModuleRegistry;

class LkOAuth2Session final : public Closeable {
 public:
  static void addWorkerTo(ModuleRegistry& registry);

  explicit LkOAuth2Session(std::string_view userId);

  // Requests like those of HxHttpClient, with the same results. Once the user has signed out they
  // fail with "Logged out".

  HttpDownload getP(std::string_view url, const HttpOptions& options = {},
                    HxHttpClient::Queue queue = HxHttpClient::Queue::oldestFirst);
  HttpResult putP(std::string_view url, const Value& data, const HttpOptions& options = {});

  /// False while the user has to sign in again because the tokens have become invalid or are
  /// missing. Otherwise true, even after the user has signed out.
  Behavior<bool> hasValidLoginB();
  /// What the identity service has sent together with the tokens, as the keychain had it when the
  /// user's worker started. Empty if there was nothing, and after a sign-out.
  Behavior<Table> userInfoB();
  Promise<std::string> getAccessTokenP();
  /// Exchanges the access token for the user's token at another service. Returns that service's
  /// name ("facebook" or "google"), the token, when it expires, and its scope.
  Promise<std::string, std::string, Value, Value> exchangeAccessTokenP();

  /// Returns whether a request failed because the user isn't signed in any more.
  static bool isWithoutTokens(const Outcome& outcome);

  /// Signs the user in with these tokens. Resolves once the tokens are in the keychain.
  Running<void> storeTokensP(std::string_view refreshToken, std::string_view accessToken);
  /// Signs the user out: deletes the tokens, and has the identity service revoke them. If the
  /// service can't do that, or there are no tokens, the result is an error, but the user is signed
  /// out all the same.
  Running<std::string> logoutP();
  Running<void> simulateForcedLogoutP();
  /// Makes the worker write down which lines of scripts it has run (tools/coverage/DumpCoverage.h).
  AnyPromise DEBUG_dumpCoverageP(const std::string& folder);

  std::string_view className() const noexcept override { return "LkOAuth2Session"; }

 protected:
  void onClose() override { worker_->close(); }

 private:
  const Ref<HxWorkerThread> worker_;
  Behavior<bool> hasValidLoginB_;
  Behavior<Table> userInfoB_;
};

}  // namespace talvo
