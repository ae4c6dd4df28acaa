#pragma once

// What a signed-in user asks of the cloud service, for any thread. The user's session worker adds
// the access token, renews it when the service no longer takes it, and keeps both tokens in the
// device's keychain. All sessions of one user share that worker, so one renewal serves them all.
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

  // Requests as those of HxHttpClient, with the same results. Once the user has signed out they
  // fail with "Logged out".

  HttpDownload getP(std::string_view url, const HttpOptions& options = {},
                    HxHttpClient::Queue queue = HxHttpClient::Queue::oldestFirst);
  HttpResult putP(std::string_view url, const Value& data, const HttpOptions& options = {});

  /// False once the user has to sign in again, though nobody signed out.
  Behavior<bool> hasValidLoginB();
  /// What came with the tokens.
  Behavior<Table> userInfoB();
  Promise<std::string> getAccessTokenP();
  /// The tokens of the user at another service: its name, the token, when it ends, its scope.
  Promise<std::string, std::string, Value, Value> exchangeAccessTokenP();

  /// Whether a request failed since the user isn't signed in any more.
  static bool isWithoutTokens(const Outcome& outcome);

  /// Signs in. Done once the tokens are in the keychain.
  Running<void> storeTokensP(std::string_view refreshToken, std::string_view accessToken);
  /// Forgets the tokens, and has the identity service end them. If that fails, or there were none,
  /// this gives an error; the user is signed out all the same.
  Running<std::string> logoutP();
  Running<void> simulateForcedLogoutP();
  /// Has the worker write which lines of scripts it has run (tools/coverage/DumpCoverage.h).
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
