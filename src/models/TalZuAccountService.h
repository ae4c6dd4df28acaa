#pragma once

// The account, as screens see it: who is signed in, with which libraries, and what is shared with
// them. What fails and the user should know of goes to the queue of pending errors.

#include "bridge/HxModel.h"

namespace talvo::TalZuAccountService {

/// Signs out, and ends push messages to this device first: if that fails, nobody is signed out.
Running<Value> logoutP();
inline void logout() { logoutP(); }
/// For a user who has to sign in again: push messages go on.
void logoutForRelogin();
/// The library that the app opens for this user.
void saveDefaultCatalog(std::string_view libraryId);
std::optional<std::string> defaultCatalog();
/// Gives the id of one that it could open; absent if the user has none.
AnyPromise findCatalogToSwitchToP();

/// The value's fields:
///   currentUserId           absent while nobody is signed in
///   hasValidLogin           false for a user who has to sign in again
///   authentication_service  with which the user signed in: "zorva", "facebook", "google"
///   defaultCatalogId        the library to open
Ref<HxModel> appStateModel();

/// The value's fields:
///   hasValidLogin           as above
///   ownedCatalogs           see catalog/ZuCatalogList.h; absent until they are known
///   acceptedSharedCatalogs  those of others
///   invitations             those not accepted as yet, each with its `ownerFullName`
///   canCreateCatalog        whether somebody is signed in
Ref<HxModel> libraryListModel();

}  // namespace talvo::TalZuAccountService
