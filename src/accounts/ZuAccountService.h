#pragma once

// Who is signed in. That is a setting of the device, the preference "currentUserId", so it stays
// until somebody signs out; every thread can follow it here.
//
//   ZuAccountService::currentUserB()->onDataB([](std::optional<Ref<ZuUser>> user) { ... });

#include "accounts/ZuUser.h"

namespace talvo::ZuAccountService {

/// Absent while nobody is signed in.
Behavior<std::optional<Ref<ZuUser>>> currentUserB();
Behavior<std::optional<std::string>> currentUserIdB();
std::optional<std::string> getCurrentUserId();
std::optional<Ref<ZuUser>> currentUser();
/// Raises an Error while nobody is signed in.
Ref<ZuUser> neededUser();
/// Raises an Error for a text that is no user's id. Without one, nobody is signed in.
void setCurrentUser(std::optional<std::string_view> userId);

/// Something of whoever is signed in: what `follow` gives for that user, or `otherwise` while
/// nobody is.
template <class T, std::invocable<ZuUser&> F>
Behavior<T> ofCurrentUserB(const T& otherwise, F follow) {
  return currentUserB()->closingMapSwitchB([=](std::optional<Ref<ZuUser>> user) -> Behavior<T> {
    if (user) return follow(**user);
    return Variable<T>(otherwise);
  });
}

// "(not logged in)" or empty while nobody is.

Behavior<std::string> currentUserFullNameB();
Behavior<std::string> currentUserEmailB();
Behavior<std::string> currentUserAccountStatusB();
/// The stored profile of whoever has signed in on this device. Raises an Error for an empty id.
Promise<Value> userInfoP(std::string_view userId);
/// For requests that the host makes itself.
Promise<std::string> getCurrentUserAccessTokenP();

// Signing in.

/// Asks the cloud service where people sign in: gives that address and the identity service's base,
/// which is kept for `getIvqBaseUrl`.
Promise<std::string, std::string> getIvqAuthUrlP();
std::string getIvqBaseUrl();
/// Finishes a sign-in: finds out whose tokens these are, keeps them, and makes that user current.
/// If it fails nobody is signed in. When another sign-in begins meanwhile, that one counts. Who was
/// signed in before, and isn't any more, is signed out.
Running<void> storeNewIvqCredentialsP(const std::string& accessToken,
                                      const std::string& refreshToken);

}  // namespace talvo::ZuAccountService
