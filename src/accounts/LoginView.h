#pragma once

// The host's view for a sign-in. It shows pages, as a browser does, and reports each URL that it is
// about to load to the app's login service (models/TalLoginService.h). The app calls these
// functions to tell the view what to do, on the thread that called the service.

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "core/Ref.h"

namespace talvo {

class LoginView : public Counted {
 public:
  /// Shows one of the app's own pages. `fileName` is its name, and `html` its text. The text
  /// contains the app's client secret, so it must not be stored or sent.
  virtual void setTranslatedHtmlContent(const std::string& fileName, const std::string& html) = 0;
  virtual void loadUrl(const std::string& url) = 0;
  /// Runs a script in the page that is shown.
  virtual void runJavascriptWithWebView(const std::string& script) = 0;
  /// Runs a script that changes the links of the page that was just loaded.
  virtual void modifyAnchorInWebView(const std::string& script) = 0;
  virtual void reload() = 0;

  struct Alert {
    std::string title;
    std::string message;
    std::string cancelButtonTitle;
    std::string otherButtonTitle;
    /// Called when the alert is closed.
    std::function<void(bool isCanceled)> dismissed;
  };
  virtual void createAndShowAlertView(const Alert& alert) = 0;

  /// The sign-in has failed, or the user has canceled it.
  virtual void loginFailed() = 0;
  /// Somebody has signed in. If a new account was created, `libraryId` is the library that was
  /// created with it.
  virtual void loginSucceeded(bool isNewAccount, const std::optional<std::string>& libraryId) = 0;
  /// Tells the view whether somebody is signed in with valid tokens, and who.
  virtual void receiveHasValidLogin(bool isValid, const std::optional<std::string>& userId) = 0;
};

}  // namespace talvo
