#pragma once

// An account of the cloud service, and what this device knows of it. All that the app asks of the
// service for a user goes through the user's `getP` and `putP`.
//
//   Ref<ZuUser> user = ZuUser::make(userId);
//   user->fullNameB()->onDataB([](std::string_view name) { greet(name); });
//   user->getP(ZuCatalogUrls::catalogsUrl());
//
// A thread has one object for each user, as long as somebody holds it. What it stores, such as the
// profile, is there for all threads, and without a network.
//
// The user's catalogs, and the settings that the service keeps, are modules of their own.

#include "accounts/LkOAuth2Session.h"
#include "core/HxTimer.h"
#include "core/LkLogging.h"
#include "core/WithStates.h"
#include "docstore/DocumentStore.h"

namespace talvo {

class ZuUser final : public WithStates<ZuUser> {
 public:
  static Ref<ZuUser> make(std::string_view userId);
  static bool isZuUser(const Value& value) noexcept { return value.as<ZuUser>() != nullptr; }
  /// For `make`. Raises an Error for a text that is no user's id.
  explicit ZuUser(std::string_view userId);

  const std::string& id() const noexcept { return id_; }
  /// Whether this is who is signed in.
  Behavior<bool> isCurrentUserB();

  // The profile. Names are "(unknown)" until it has come.

  Behavior<std::string> firstNameB() { return nameB("first_name"); }
  Behavior<std::string> lastNameB() { return nameB("last_name"); }
  Behavior<std::string> fullNameB() { return nameB("full_name"); }
  Behavior<std::string> emailB();
  Behavior<std::optional<std::string>> accountStatusB();
  /// The user's document as it is stored (documents/UserFields.h).
  Promise<Value> userInfoP();

  /// Fetches the profile; all who ask within five seconds share one request. Gives the profile, or
  /// the stored one while the service can't be reached.
  Running<Value, Value> refreshP() { return refreshP(false); }
  /// The same at once, and with this user's own authorisation.
  Promise<Value, Value> refreshP_ignoreCurrentUser() { return refreshP(true); }
  /// The next refresh goes to the service.
  ZuUser& clearCaches();

  // Requests to the service; see LkOAuth2Session.h.

  HttpDownload getP(std::string_view url, const HttpOptions& options = {},
                    HxHttpClient::Queue queue = HxHttpClient::Queue::oldestFirst) {
    return session_->getP(url, options, queue);
  }
  HttpResult putP(std::string_view url, const Value& data, const HttpOptions& options = {}) {
    return session_->putP(url, data, options);
  }
  /// Asks at once; posts the body and the info, or the status of a refused request, and ends.
  Event putE(std::string_view url, const Value& data, HttpOptions options = {});

  /// Sends a form to the identity service without the user's authorisation, and gives the access
  /// token and the refresh token that come for it.
  static Promise<std::string, std::string> getAccessTokenRefreshTokenFromIvqP(std::string url,
                                                                              std::string form);

  /// Whether the user's tokens are good, as far as is known.
  Behavior<bool> hasValidConnectionToZuB() { return session_->hasValidLoginB(); }
  /// Signs out: nobody is signed in from now on.
  Running<std::string> logoutP();
  Running<void> simulateForcedLogout() { return session_->simulateForcedLogoutP(); }
  /// Deletes the account, with all that the service has of it.
  Running<Ref<DataBlob>, Table> deleteAccountP();

  LkOAuth2Session& session() const noexcept { return *session_; }
  /// The user's own documents on this device.
  DocumentStore& documents() const noexcept { return *documents_.store; }

  std::string_view className() const noexcept override { return "ZuUser"; }

 protected:
  void onClose() override;

 private:
  using Profile = Promise<Value, Value>;
  Behavior<std::string> nameB(std::string_view field);
  Behavior<Value, bool> fieldB(std::string_view field);
  Profile refreshP(bool ignoresCurrentUser);
  AnyPromise fetchP(bool ignoresCurrentUser);
  void storeProfile(const Value& profile);
  void endRefresh();

  const std::string id_;
  const DocumentStore::Opened documents_;
  const Ref<LkOAuth2Session> session_;
  Log& log_;
  Profile refresh_;  // while it is shared
  bool wantsRefresh_ = false;
  HxTimer::Alarm refreshEnds_;
};

}  // namespace talvo
