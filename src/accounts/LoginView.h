#pragma once

// The host's view of a sign-in: it shows pages, as a browser does, and tells the app's login
// service (models/TalLoginService.h) of each address that it is about to load. What it is to do is
// called here, on the thread that called the service.

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "core/Ref.h"

namespace talvo {

class LoginView : public Counted {
 public:
  /// A page of the app, by its file's name. Its text holds the app's secret: it is only shown.
  virtual void setTranslatedHtmlContent(const std::string& fileName, const std::string& html) = 0;
  virtual void loadUrl(const std::string& url) = 0;
  /// In the page that is shown.
  virtual void runJavascriptWithWebView(const std::string& script) = 0;
  virtual void modifyAnchorInWebView(const std::string& script) = 0;
  virtual void reload() = 0;

  struct Alert {
    std::string title;
    std::string message;
    std::string cancelButtonTitle;
    std::string otherButtonTitle;
    /// Called when the alert has gone.
    std::function<void(bool isCanceled)> dismissed;
  };
  virtual void createAndShowAlertView(const Alert& alert) = 0;

  virtual void loginFailed() = 0;
  /// Somebody is signed in: with a new account, perhaps, and the library that was made for it.
  virtual void loginSucceeded(bool isNewAccount, const std::optional<std::string>& libraryId) = 0;
  /// Whether somebody is signed in whose tokens are good, and who.
  virtual void receiveHasValidLogin(bool isValid, const std::optional<std::string>& userId) = 0;
};

}  // namespace talvo
