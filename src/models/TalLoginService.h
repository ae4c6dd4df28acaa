#pragma once

// Signs users in. The host has a view that shows web pages (accounts/LoginView.h). These functions
// tell the view which page to show, and when a user is signed in. A user with a new account gets a
// first library.
//
//   TalLoginService::initLogin(view);                 // shows the first page
//   TalLoginService::webViewDidStartLoad(view, url);  // for each address that the view loads
//   TalLoginService::loginClosing();                  // the view closes
//
// Everything happens on the calling thread.

#include "accounts/LoginView.h"
#include "bridge/HxModel.h"

namespace talvo::TalLoginService {

/// Makes the view show the first page, or tells it that a user is signed in. Does so again whenever
/// a user signs in or out, until the next call. `provider` is absent or "zorvaId"; with "zorvaId",
/// users don't choose between providers.
void initLogin(const Ref<LoginView>& view, const std::optional<std::string>& provider = {});
void webViewDidStartLoad(const Ref<LoginView>& view, std::string_view url);
void webViewDidFinishLoad(const Ref<LoginView>& view);
void loginClosing();

/// Tells the view whether a user is signed in with valid tokens, now and whenever that changes. If
/// the service can't be reached, only tells it once that nobody is.
void hasValidLogin(const Ref<LoginView>& view);

/// Returns a model for buttons outside of the web pages. Its value has the addresses where a
/// sign-in starts: `facebook`, `google`, `zorvaId` and `createAccount`; absent until they are
/// known. Its events call the functions above, with the view of the last `initLogin`. So a screen
/// on another thread can report which page it loads.
Ref<HxModel> model();

}  // namespace talvo::TalLoginService
