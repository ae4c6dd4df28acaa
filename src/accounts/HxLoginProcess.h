#pragma once

// One sign-in, in a view that shows web pages. The app's own pages come first, with their texts in
// the user's language and with the addresses to which their forms go. From then on this looks at
// each address that the view is about to load, until the identity service sends it back to the app
// with the user's tokens, or with a code for them.
//
// What the view is to do is an action with up to two values:
//   "html"        shows a page: its text, and the name of its file
//   "url"         loads an address
//   "javascript"  runs a script in the page
//   "success"     the access token and the refresh token
//   "failure"     why, if that is known
//   "cancel"      the user didn't want to
//   "nothing"     goes on

#include "accounts/LoginView.h"
#include "core/HxCloseSupport.h"
#include "reactive/LkPromises.h"

namespace talvo {

class HxLoginProcess final : public Closeable {
 public:
  struct Action {
    std::string name;
    Value first = {};
    Value second = {};
  };

  /// The capability "HxLoginProcess.ivqLoginRedirectUri" has people sent back to an HTTP address of
  /// this device.
  explicit HxLoginProcess(std::string identityUrl);
  std::string_view className() const noexcept override { return "HxLoginProcess"; }

  /// Shows one of the app's pages, by its name or "resource:" address. Any other leads to the
  /// identity service.
  Action translatePage(std::string_view page);
  /// A page with its texts filled in, and with the script that tells it where its links lead.
  std::string translateHTML(std::string_view html) const;
  /// The page that was shown last.
  const std::string& reloadUrl() const noexcept { return workflow_; }

  /// What an address that the view loads means: the service with which the user signs in, if the
  /// address says so; whether the view goes on loading; whether something was wrong; the action.
  using Step = Promise<Value, bool, bool, std::string, Value, Value>;
  Step webViewDidStartLoadP(std::string_view url);

  /// To be run in each page: what would open another window is for the host to open.
  static std::string linkTargetScript();
  /// Runs it in the page that has been loaded.
  static void webViewDidFinishLoad(const Ref<LoginView>& view);
  /// A page couldn't be loaded. The user tries again or gives up.
  static void webViewDidFailLoadWithError(const Ref<LoginView>& view, const std::string& message,
                                          const std::string& detail = {});

 private:
  std::string scriptForPage() const;
  Step handleLogin(const Value& service, const std::string& response);
  Step handleReset(const Value& service, const std::string& response);

  const std::string identityUrl_;
  const std::string redirect_;
  std::string workflow_;
  /// As the user typed it last.
  std::optional<std::string> lastKnownUserId_;
};

}  // namespace talvo
