#pragma once

// One sign-in, in a view that shows web pages. It begins with the app's own pages, which get texts
// in the user's language and the URLs for their forms. After that this class checks each URL that
// the view is about to load. The sign-in ends when the identity service redirects to the app with
// the user's tokens, or with a code for them.
//
// An action tells the view what to do. It has a name and up to two values:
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

  /// `identityUrl` is the base URL of the identity service. If the capability
  /// "HxLoginProcess.ivqLoginRedirectUri" is set, people are redirected to an HTTP URL of this
  /// device.
  explicit HxLoginProcess(std::string identityUrl);
  std::string_view className() const noexcept override { return "HxLoginProcess"; }

  /// Returns the action that shows one of the app's pages, by its name or "resource:" URL. For any
  /// other page, returns the action that loads the base URL of the identity service.
  Action translatePage(std::string_view page);
  /// Returns a page with its texts filled in, and with a script that tells the page where its links
  /// lead.
  std::string translateHTML(std::string_view html) const;
  /// The name of the app's page that was shown last, such as "ivq_workflow_zorva". Before that, and
  /// after `translatePage` has found no such page, the name of the first page.
  const std::string& reloadUrl() const noexcept { return workflow_; }

  /// Decides what to do about a URL that the view is about to load. The result is: the service with
  /// which the user signs in, if the URL names it; whether the view goes on loading; whether there
  /// was an error; and the action's name and values.
  using Step = Promise<Value, bool, bool, std::string, Value, Value>;
  Step webViewDidStartLoadP(std::string_view url);

  /// Returns a script to run in each page. It changes links that would open another window, so that
  /// the host can open them.
  static std::string linkTargetScript();
  /// Runs `linkTargetScript` in a page that has been loaded.
  static void webViewDidFinishLoad(const Ref<LoginView>& view);
  /// Reports a page that couldn't be loaded. The user can try again or cancel.
  static void webViewDidFailLoadWithError(const Ref<LoginView>& view, const std::string& message,
                                          const std::string& detail = {});

 private:
  std::string scriptForPage() const;
  Step handleReset(const Value& service, const std::string& response);

  const std::string identityUrl_;
  const std::string redirect_;
  std::string workflow_;
  /// The user name that was typed last.
  std::optional<std::string> lastKnownUserId_;
};

}  // namespace talvo
