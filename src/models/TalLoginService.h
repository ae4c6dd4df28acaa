#pragma once

// Signs people in. The host has a view that shows web pages (accounts/LoginView.h); this tells it
// what to show, and when somebody is signed in. Who has a new account gets a first library.
//
//   TalLoginService::initLogin(view);                 // shows the first page, unless
//   TalLoginService::webViewDidStartLoad(view, url);  // for each address that the view loads
//   TalLoginService::loginClosing();                  // the view closes
//
// All of it happens on the thread that calls.

#include "accounts/LoginView.h"
#include "bridge/HxModel.h"

namespace talvo::TalLoginService {

/// Has the view show a page, or tells it that somebody is signed in; and so whenever that changes,
/// until this is called again. The provider "zorvaId" leaves out the choice between providers.
void initLogin(const Ref<LoginView>& view, const std::optional<std::string>& provider = {});
void webViewDidStartLoad(const Ref<LoginView>& view, std::string_view url);
void webViewDidFinishLoad(const Ref<LoginView>& view);
void loginClosing();

/// From now on the view hears whether somebody is signed in whose tokens are good.
void hasValidLogin(const Ref<LoginView>& view);

/// For buttons outside of the pages. The value has the addresses where sign-in begins: `facebook`,
/// `google`, `zorvaId` and `createAccount`, absent until they are known. The events do what the
/// functions above do, with the view of the last `initLogin`: so a screen on another thread tells
/// of its pages.
Ref<HxModel> model();

}  // namespace talvo::TalLoginService
