#pragma once

// The user who is signed in. The user's id is a setting of the device, the preference
// "currentUserId", so the user stays signed in until somebody signs out. Every thread can follow it
// here.
//
//   ZuAccountService::currentUserB()->onDataB([](std::optional<Ref<ZuUser>> user) { ... });

#include "accounts/ZuUser.h"

namespace talvo::ZuAccountService {

/// The user who is signed in; absent if there is none.
Behavior<std::optional<Ref<ZuUser>>> currentUserB();
Behavior<std::optional<std::string>> currentUserIdB();
std::optional<std::string> getCurrentUserId();
std::optional<Ref<ZuUser>> currentUser();
/// Returns the user who is signed in. Raises an Error that says what to do if there is none.
Ref<ZuUser> neededUser();
/// Makes this user the current one; without an id, nobody. Only sets the preference: the tokens of
/// the previous user remain (`ZuUser::logoutP` deletes them). Raises an Error for a text that is no
/// user's id.
void setCurrentUser(std::optional<std::string_view> userId);

/// Follows a value of the current user: what `follow` returns for that user, or `otherwise` while
/// nobody is signed in.
template <class T, std::invocable<ZuUser&> F>
Behavior<T> ofCurrentUserB(const T& otherwise, F follow) {
  return currentUserB()->closingMapSwitchB([=](std::optional<Ref<ZuUser>> user) -> Behavior<T> {
    if (user) return follow(**user);
    return Variable<T>(otherwise);
  });
}

// Values of the current user. They are "(not logged in)" or empty while nobody is signed in.

Behavior<std::string> currentUserFullNameB();
Behavior<std::string> currentUserEmailB();
Behavior<std::string> currentUserAccountStatusB();
/// Reads the stored profile of somebody who has signed in on this device. Raises an Error for an
/// empty id.
Promise<Value> userInfoP(std::string_view userId);
/// Returns the access token, for requests that the host sends itself. Raises an Error if nobody is
/// signed in.
Promise<std::string> getCurrentUserAccessTokenP();

// Signing in.

/// Asks the cloud service where people sign in. Returns the URL of the sign-in page and the base
/// URL of the identity service, which `getIvqBaseUrl` returns from then on.
Promise<std::string, std::string> getIvqAuthUrlP();
std::string getIvqBaseUrl();
/// Completes a sign-in: asks the service whose tokens these are, stores them, and makes that user
/// the current one. If this fails, nobody is signed in. A previous user is signed out.
Running<void> storeNewIvqCredentialsP(const std::string& accessToken,
                                      const std::string& refreshToken);

}  // namespace talvo::ZuAccountService
