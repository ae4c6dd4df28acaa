#pragma once

// What the tests of accounts share: a device with the app on it, where nobody is signed in yet, and
// a login view that a test looks at.

#include "accounts/LoginPagesFixture.h"
#include "accounts/LoginView.h"
#include "bridge/PendingErrors.h"
#include "catalog/CatalogFixture.h"
#include "catalog/ZuCatalogList.h"
#include "models/TalLoginService.h"
#include "models/TalZuAccountService.h"

namespace talvo {

/// Remembers what it was told last.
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

  /// Fills in the identity service's form behind an address of the current page, and goes where
  /// that leads.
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
  /// Whether the view is told this, sooner or later.
  bool hears(std::string_view text) {
    return world.runUntil([&] { return view->told == text; });
  }
  bool signIn(const std::string& form) {
    TalLoginService::initLogin(view, "zorvaId");
    EXPECT_TRUE(hears("ivq_workflow_zorva.html")) << view->told;
    submit("setZorvaLoginFormSubmitUrl", form);
    return hears("signed in");
  }
  /// What a model shows, on one line, once that has a text in it.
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
