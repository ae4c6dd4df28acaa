#pragma once

// Base of the tests for accounts: a device with the app, where nobody is signed in yet, and a login
// view that records what it is told.

#include "accounts/LoginPagesFixture.h"
#include "accounts/LoginView.h"
#include "bridge/PendingErrors.h"
#include "catalog/CatalogFixture.h"
#include "catalog/ZuCatalogList.h"
#include "models/TalLoginService.h"
#include "models/TalZuAccountService.h"

namespace talvo {

/// A login view that records the last call.
struct RecordingView final : LoginView {
  void setTranslatedHtmlContent(const std::string& file, const std::string& text) override {
    page = text;
    told = file;
  }
  void loadUrl(const std::string& url) override { told = "load " + url; }
  void runJavascriptWithWebView(const std::string& script) override { told = script; }
  void modifyAnchorInWebView(const std::string& script) override { told = script; }
  void reload() override { told = "reload"; }
  void createAndShowAlertView(const Alert& alert) override { told = alert.message; }
  void loginFailed() override { told = "failed"; }
  void loginSucceeded(bool isNew, const std::optional<std::string>& id) override {
    told = isNew ? "new account" : "signed in";
    libraryId = id;
  }
  void receiveHasValidLogin(bool isValid, const std::optional<std::string>& userId) override {
    validUser = isValid ? userId : std::nullopt;
  }
  std::string told, page;
  std::optional<std::string> libraryId, validUser;
};

struct AccountFixture : sim::Simulated {
  AccountFixture() { prepare(device); }

  void prepare(sim::SimulatedProcess& process) {
    Universe::Entered inside(process.main());
    CatalogFixture::addModulesTo(process);
    PendingErrors::addWorkersTo(process.process().modules());
    process.process().provide(std::make_shared<ServiceAccess>(cloud.access()));
    addLoginPages();
  }

  /// Submits the form whose address the current page passes to `pageFunction`, and follows the
  /// redirect.
  void submit(const std::string& pageFunction, const std::string& form) {
    const std::string begin = ") " + pageFunction + "(\"";
    size_t start = view->page.find(begin) + begin.size();
    HttpResponse answer =
        cloud.answer({.method = "POST",
                      .url = view->page.substr(start, view->page.find('"', start) - start),
                      .headers = {{"Content-Type", "application/x-www-form-urlencoded"}},
                      .body = form});
    TalLoginService::webViewDidStartLoad(view, answer.headers["Location"]);
  }
  /// Waits until the view is told this text. Returns false if that never happens.
  bool hears(std::string_view text) {
    return world.runUntil([&] { return view->told == text; });
  }
  bool signIn(const std::string& form) {
    TalLoginService::initLogin(view, "zorvaId");
    EXPECT_TRUE(hears("ivq_workflow_zorva.html")) << view->told;
    submit("setZorvaLoginFormSubmitUrl", form);
    return hears("signed in");
  }
  /// Waits until the model's value, on one line, contains the text. Fails the test if it never
  /// does.
  bool shows(const Ref<HxModel>& model, const std::string& text) {
    auto now = [&] { return onOneLine(model->valueB->valueNow()); };
    bool isShown = world.runUntil([&] { return now().find(text) != std::string::npos; }, 120);
    if (!isShown) ADD_FAILURE() << now() << " hasn't " << text;
    return isShown;
  }

  cloud::SimulatedService cloud{world, {.folder = "", .accounts = {.tokenLifetime = 3600}}};
  Ref<RecordingView> view = make<RecordingView>();
};

}  // namespace talvo
