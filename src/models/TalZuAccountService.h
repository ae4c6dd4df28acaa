#pragma once

// The account, for screens: who is signed in, the user's libraries, and those that others share
// with the user. Errors that the user should know of are posted to the queue of pending errors.

#include "bridge/HxModel.h"

namespace talvo::TalZuAccountService {

/// Signs the user out. First ends push messages to this device; if that fails, the user stays
/// signed in.
Running<Value> logoutP();
inline void logout() { logoutP(); }
/// Signs out a user who has to sign in again. Push messages to this device continue.
void logoutForRelogin();
/// Stores which library the app opens for the present user.
void saveDefaultCatalog(std::string_view libraryId);
std::optional<std::string> defaultCatalog();
/// Resolves with the id of one of the user's own libraries, which the app could open. Absent if the
/// user owns none. Fails if the service can't be reached.
AnyPromise findCatalogToSwitchToP();

/// The value's fields:
///   currentUserId           absent while nobody is signed in
///   hasValidLogin           false if nobody is signed in, or the user has to sign in again
///   authentication_service  the provider of the sign-in: "facebook", "google", or "zorva" or
///                           "zorvaId", which mean the same
///   defaultCatalogId        the library to open
Ref<HxModel> appStateModel();

/// The value's fields:
///   hasValidLogin           false if nobody is signed in, or the user has to sign in again
///   ownedCatalogs           the user's own (catalog/ZuCatalogList.h); absent until known
///   acceptedSharedCatalogs  libraries of others that the user has accepted
///   invitations             libraries not accepted yet, each with its `ownerFullName`
///   canCreateCatalog        whether somebody is signed in
Ref<HxModel> libraryListModel();

}  // namespace talvo::TalZuAccountService
