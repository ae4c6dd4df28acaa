#pragma once

// An account of the cloud service, and what this device knows of it. All requests that the app
// sends to the service for a user go through the user's `getP` and `putP`.
//
//   Ref<ZuUser> user = ZuUser::make(userId);
//   user->fullNameB()->onDataB([](std::string_view name) { greet(name); });
//   user->getP(ZuCatalogUrls::catalogsUrl());
//
// A thread has one object for each user, as long as somebody holds it. What is stored of the user,
// such as the profile, is the same on all threads, and available without a network.
//
// The user's catalogs, and the settings that the service keeps, are in modules of their own.

#include "accounts/LkOAuth2Session.h"
#include "core/HxTimer.h"
#include "core/LkLogging.h"
#include "core/WithStates.h"
#include "docstore/DocumentStore.h"

namespace talvo {

class ZuUser final : public WithStates<ZuUser> {
 public:
  /// Returns this thread's object for a user, and creates it if there is none. Raises an Error for
  /// a text that is no user's id.
  static Ref<ZuUser> make(std::string_view userId);
  static bool isZuUser(const Value& value) noexcept { return value.as<ZuUser>() != nullptr; }
  /// Only for `make`.
  explicit ZuUser(std::string_view userId);

  const std::string& id() const noexcept { return id_; }
  /// Whether this user is the one who is signed in.
  Behavior<bool> isCurrentUserB();

  // The profile. Names are "(unknown)" until it has arrived.

  Behavior<std::string> firstNameB() { return nameB("first_name"); }
  Behavior<std::string> lastNameB() { return nameB("last_name"); }
  Behavior<std::string> fullNameB() { return nameB("full_name"); }
  Behavior<std::string> emailB();
  /// "created" before the user has a first catalog.
  Behavior<std::optional<std::string>> accountStatusB();
  /// Reads the user's document as it is stored (documents/UserFields.h). If none is stored, the
  /// record only has `_docId` and `_docType`.
  Promise<Value> userInfoP();

  /// Fetches the profile from the service and returns it. All calls within five seconds share one
  /// request. While the service can't be reached, returns the stored profile. The request is
  /// authorised as the user who is signed in; while nobody is, this waits.
  Running<Value, Value> refreshP() { return refreshP(false); }
  /// Fetches the profile immediately, without sharing a request, and authorised as this user.
  Promise<Value, Value> refreshP_ignoreCurrentUser() { return refreshP(true); }
  /// Makes the next `refreshP` send a new request.
  ZuUser& clearCaches();

  // Requests to the service; see LkOAuth2Session.h.

  HttpDownload getP(std::string_view url, const HttpOptions& options = {},
                    HxHttpClient::Queue queue = HxHttpClient::Queue::oldestFirst) {
    return session_->getP(url, options, queue);
  }
  HttpResult putP(std::string_view url, const Value& data, const HttpOptions& options = {}) {
    return session_->putP(url, data, options);
  }
  /// Sends a request at once. The event posts the body and the info, or the status of a refused
  /// request, and ends.
  Event putE(std::string_view url, const Value& data, HttpOptions options = {});

  /// Sends a form to the identity service, without the user's authorisation. Returns the access
  /// token and the refresh token from the response.
  static Promise<std::string, std::string> getAccessTokenRefreshTokenFromIvqP(std::string url,
                                                                              std::string form);

  /// False while the user has to sign in again; see `LkOAuth2Session::hasValidLoginB`.
  Behavior<bool> hasValidConnectionToZuB() { return session_->hasValidLoginB(); }
  /// Signs this user out. If it is the current user, nobody is signed in any more. The user is also
  /// signed out if the result is an error; see `LkOAuth2Session::logoutP`.
  Running<std::string> logoutP();
  Running<void> simulateForcedLogout() { return session_->simulateForcedLogoutP(); }
  /// Deletes the account on the service, with all that the service has of it. Doesn't sign the user
  /// out, and deletes nothing on this device.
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
  Profile refresh_;  // the shared request, if there is one
  bool wantsRefresh_ = false;
  HxTimer::Alarm refreshEnds_;
};

}  // namespace talvo
