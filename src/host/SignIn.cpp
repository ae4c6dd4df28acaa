#include "host/SignIn.h"

#include "accounts/IdentityUrls.h"
#include "accounts/LoginView.h"
#include "accounts/ServiceAnswer.h"
#include "accounts/ZuAccountService.h"
#include "models/TalLoginService.h"
#include "models/TalZuAccountService.h"
#include "net/HxHttpClient.h"
#include "net/HxURI.h"
#include "util/Json.h"

namespace talvo {

namespace {

using Fields = Promise<Table>;

/// Returns the part of a text between `begin` and `end`. Empty if `begin` isn't found.
std::string between(std::string_view text, std::string_view begin, std::string_view end) {
  size_t start = text.find(begin);
  if (start == text.npos) return "";
  text.remove_prefix(start + begin.size());
  return std::string(text.substr(0, text.find(end)));
}

/// Returns the argument with which a page's script calls a function, such as "Wrong password" in
/// `set_status("Wrong password");`.
std::string argumentOf(std::string_view script, const std::string& function) {
  const std::string literal = between(script, function + "(\"", "\");");
  return literal.empty() ? "" : Json::to_value("\"" + literal + "\"").toText();
}

/// Stands in for an app's login view: waits for the page with a certain form, and sends this form.
class Form final : public LoginView {
 public:
  /// `setter` is the page's function that is called with the form's address. `ask` asks the person
  /// for the form's fields.
  Form(const char* setter, std::function<Fields()> ask) : setter_(setter), ask_(std::move(ask)) {}

  AnyPromise sendP() {
    if (ZuAccountService::getCurrentUserId())
      return LkPromises::resolvedPromiseP(
          Outcome::error("Somebody is signed in already; call signOut() first"));
    auto [promise, resolver] = LkPromises::promiseP();
    resolver_ = resolver;
    TalLoginService::initLogin(Ref<LoginView>(this), "zorvaId");
    return promise->observeP([](const Outcome&) { TalLoginService::loginClosing(); });
  }

  void setTranslatedHtmlContent(const std::string&, const std::string& html) override {
    if (!resolver_) return;
    if (isSent_) return end(Outcome::data("A mail is on its way"));
    isSent_ = true;
    const std::string address = argumentOf(html, setter_);
    if (!address.starts_with("http")) return fail("The cloud service can't be reached");
    fillInP(Ref<Form>(this), address);
  }
  void loadUrl(const std::string& url) override { fail("The page " + url + " needs a browser"); }
  void runJavascriptWithWebView(const std::string& script) override {
    fail(argumentOf(script, "set_status"));
  }
  void modifyAnchorInWebView(const std::string&) override {}
  void reload() override {}
  void createAndShowAlertView(const Alert& alert) override { fail(alert.message); }
  void loginFailed() override { fail("The sign-in broke off; call signOut(), and try again"); }
  void loginSucceeded(bool isNewAccount, const std::optional<std::string>& libraryId) override {
    end(Outcome::data(Table{{"isNewAccount", isNewAccount},
                            {"libraryId", libraryId ? Value(*libraryId) : Value()}}));
  }
  void receiveHasValidLogin(bool, const std::optional<std::string>&) override {}

 private:
  void load(const std::string& address) {
    TalLoginService::webViewDidStartLoad(Ref<LoginView>(this), address);
  }
  /// Sends the form, and follows the redirect in the answer. Fails with the message of the page if
  /// there is no redirect.
  static Running<void> fillInP(Ref<Form> form, std::string address) {
    const Outcome fields = co_await settled(form->ask_());
    if (!fields.isData()) co_return form->fail(fields.message());
    HxURI::Query query;
    for (auto [name, text] : fields[0].table()) query.emplace(name.text(), text.toText());
    form->load(address);
    const ServiceAnswer answer = co_await settled(HxHttpClient::putP(
        address, HxURI::buildQueryString(query),
        {.requestMethod = "POST",
         .requestHeaders = {{"Content-Type", "application/x-www-form-urlencoded"}},
         .followRedirects = false}));
    if (!answer.isData()) co_return form->fail(answer.message());
    // A network that wants people to sign in first redirects to its own page.
    const std::string next = answer.header("Location").toText();
    if (next.starts_with(IdentityUrls::kRedirect)) co_return form->load(next);
    // The answer is the same page with an error message.
    form->fail(between(answer.body().toText(), "<p role=\"alert\">", "</p>"));
  }
  void fail(const std::string& reason) {
    end(Outcome::error(reason.empty() ? "The service refused, but gave no reason" : reason));
  }
  void end(const Outcome& outcome) {
    if (auto resolver = std::exchange(resolver_, nullptr)) resolver->resolve(outcome);
  }

  const std::string setter_;
  const std::function<Fields()> ask_;
  Ref<LkPromiseResolver> resolver_;  // null once the result is known
  bool isSent_ = false;
};

constexpr const char* kEmail = "E-mail address";

struct Field {
  const char* name;
  const char* question;
  std::optional<std::string> text;
  bool isSecret = false;
};

/// Returns the fields of a form. Asks the person for those that have no text yet, one by one.
Fields fieldsP(SignIn::Question ask, std::vector<Field> fields) {
  Table known;
  for (const Field& field : fields) {
    std::string text = field.text.value_or("");
    if (!field.text && ask) text = co_await ask(field.question, field.isSecret);
    if (text.empty()) co_return Outcome::error(std::string(field.question) + " is missing");
    known.set(field.name, text);
  }
  co_return known;
}

AnyPromise sendFormP(const char* setter, const SignIn::Question& ask,
                     const std::vector<Field>& fields) {
  return make<Form>(setter, [=] { return fieldsP(ask, fields); })->sendP();
}

/// Looks for the user's library if none has been opened on this device yet, as an app does.
Promise<Table> chooseLibraryP(Table signedIn) {
  if (TalZuAccountService::defaultCatalog()) co_return signedIn;
  const Outcome found = co_await settled(TalZuAccountService::findCatalogToSwitchToP());
  if (!found.isData() || !found[0].isText()) co_return signedIn;
  TalZuAccountService::saveDefaultCatalog(found[0].text());
  Table result = signedIn.copy();
  result.set("libraryId", found[0]);
  co_return result;
}

}  // namespace

AnyPromise SignIn::signUpP(const Text& email, const Text& password, const Text& firstName,
                           const Text& lastName, const Question& ask) {
  return sendFormP("setZorvaCreateAccountUrl", ask,
                   {{"username", kEmail, email},
                    {"password", "Password", password, true},
                    {"first_name", "First name", firstName},
                    {"last_name", "Last name", lastName}});
}

AnyPromise SignIn::signInP(const Text& email, const Text& password, const Question& ask) {
  return sendFormP("setZorvaLoginFormSubmitUrl", ask,
                   {{"username", kEmail, email}, {"password", "Password", password, true}})
      ->mapDataP(chooseLibraryP);
}

std::vector<Described<Value>> SignIn::commands(const Question& ask) {
  return {
      {"signIn(email, password)", "signs in; asks for what isn't given",
       [=](Text email, Text password) { return Value(signInP(email, password, ask)); }},
      {"signUp(email, password, firstName, lastName)", "creates an account, and signs in",
       [=](Text email, Text password, Text firstName, Text lastName) {
         return Value(signUpP(email, password, firstName, lastName, ask));
       }},
      {"resetPassword(email)", "sends a mail for setting a new password",
       [=](Text email) {
         return Value(
             sendFormP("setZorvaResetPasswordFormSubmitUrl", ask, {{"username", kEmail, email}}));
       }},
      {"signOut", "signs out, and closes the libraries",
       [] { return Value(TalZuAccountService::logoutP()); }},
  };
}

}  // namespace talvo
