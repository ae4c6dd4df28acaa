/*
 * Runs a sign-in through web pages. `initLogin` watches the current user; while there is none, it
 * starts an `HxLoginProcess` and shows a page. The addresses that the view then loads go through
 * `webViewDidStartLoad` to the process, whose answers `execute` carries out. A success takes a
 * detour: storing the credentials changes the current user, the watch in `followUserP` notices,
 * and `welcomeP` tells the view. The process, the view, the watch and the service's address live
 * in one shared `State`, so a new `initLogin` takes over from the one before.
 */
#include "models/TalLoginService.h"

#include "accounts/HxLoginProcess.h"
#include "accounts/IdentityUrls.h"
#include "accounts/TalZuSetup.h"
#include "accounts/ZuAccountService.h"
#include "catalog/ZuCatalogList.h"
#include "documents/UserFields.h"
#include "models/AskAgain.h"
#include "models/TalZuAccountService.h"
#include "net/HxURI.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "runtime/HxZString.h"
#include "util/LkPrefs.h"

namespace talvo {

namespace {

using View = Ref<LoginView>;
using User = std::optional<Ref<ZuUser>>;

constexpr const char* kProvider = "authentication_service";

struct State final : ModuleState {
  static State& current() { return Universe::current().state<State>(); }
  State() {
    // `authUrlP` gets the state before it asks the service for its address, so the credentials are
    // set up by then.
    TalZuSetup::setupCredentials();
    // If the service's address changes, its identity service may be another one, too.
    service = LkPrefs::prefB("zuServerOverrideUrl")->onDataB([this](Value) { authUrl = nullptr; });
  }
  void releaseObjects() override {
    service = userWatch = nullptr;
    authUrl = nullptr;
    process = nullptr;
    view = nullptr;
    wanted.clear();
  }
  Behavior<Value> service;
  Promise<std::string, std::string> authUrl;  // requested again only after a failure
  // Null while no sign-in is under way; addresses that the view loads are then ignored.
  Ref<HxLoginProcess> process;                // the present sign-in
  View view;                                  // of the last `initLogin`
  Behavior<User> userWatch;
  // Holds either the welcome of a user or the wait for the network. Clearing it stops whichever is
  // pending.
  ActionSlot wanted;  // continues after the sign-in
  Log& log = LkLogging::log("TalLoginService");
};

// Resolves with two texts, of which the callers here use the second, the base address. Callers
// that come while a request is running share its promise.
Promise<std::string, std::string> authUrlP() {
  State& state = State::current();
  if (!state.authUrl || state.authUrl->isCanceled())
    state.authUrl = ZuAccountService::getIvqAuthUrlP()
                        ->observeP([&state](const Outcome& outcome) {
                          // Forgets a failed request, so that the next call asks again instead of
                          // getting the old failure.
                          if (!outcome.isData()) state.authUrl = nullptr;
                        })
                        ->runUntilDoneP();
  return state.authUrl;
}

// The meaning of `first` and `second` depends on the name: for "html", `second` is the content,
// while for "success" both are credentials. A name that isn't listed has no effect.
void execute(const View& view, const HxLoginProcess::Action& action) {
  const auto& [name, first, second] = action;
  // Logs the name alone, because the other two parts can be credentials.
  State::current().log.debug("login action: %s", name);
  if (name == "html") {
    view->setTranslatedHtmlContent(second.toText(), first.toText());
  } else if (name == "url") {
    view->loadUrl(first.toText());
  } else if (name == "javascript") {
    view->runJavascriptWithWebView(first.toText());
  } else if (name == "success") {
    // When the credentials are stored, the user becomes the current one. `userWatch` notices that
    // and continues.
    ZuAccountService::storeNewIvqCredentialsP(first.toText(), second.toText())
        ->observeP([view](const Outcome& outcome) {
          // Success isn't reported here, or else the view would hear of it twice, and before a new
          // account has its library.
          if (outcome.isError()) view->loginFailed();
        })
        ->runUntilDone();
  } else if (name == "failure" || name == "cancel") {
    view->loginFailed();
  }
}

// A new account gets a library.

std::string firstLibraryName(const Value& profile) {
  // A profile that couldn't be read counts as an empty table. "Ada" gives "Ada's Library"; an
  // absent or empty first name gives "My Library".
  const Table account = profile.tableOrEmpty();
  auto firstName = UserFields::firstName.in(account);
  if (firstName && !firstName->empty())
    return HxZString::fromZString("$$$/Tumblevane/DefaultCatalogFirstName=^1's Library",
                                  *firstName);
  return HxZString::fromZString("$$$/Tumblevane/DefaultCatalogFallbackName=My Library");
}

/// Creates the first library of a new account, and resolves with its id. Absent if the user already
/// has a library.
Promise<std::optional<std::string>> makeFirstLibraryP(Ref<ZuUser> user) {
  // This first check spares users who have a library the loading of their profile.
  const Table libraries = co_await ZuCatalogList::catalogsP(*user);
  if (!libraries.empty()) co_return std::nullopt;
  const std::string name = firstLibraryName(co_await user->userInfoP());
  // Another device of the user may have created the library meanwhile.
  const Table now = co_await ZuCatalogList::catalogsP(*user);
  if (!now.empty()) co_return std::nullopt;
  const auto [id, areInvited] = co_await ZuCatalogList::createCatalogP(*user, {.name = name});
  co_return id;
}

Promise<void> welcomeP(View view, Ref<ZuUser> user) {
  // Waits until the status is known. An absent status would otherwise pass for an old account, and
  // a new user would get no library.
  const Value status = co_await LkReactivePromiseBridge::behaviorToPromise(
      user->accountStatusB(), [](const Value& known) { return !known.isAbsent(); });
  const bool isNew = status == "created";
  std::optional<std::string> libraryId;
  if (isNew) {
    libraryId = co_await makeFirstLibraryP(user);
    // Saved before the view is told, so that the default library is in place when the host reacts.
    if (libraryId) TalZuAccountService::saveDefaultCatalog(*libraryId);
  }
  view->loginSucceeded(isNew, libraryId);
}

// Whatever keeps `welcomeP` from finishing, such as a library that can't be created, is reported
// as a failed sign-in. As the work is attached to `wanted`, a change of user stops it.
void finishSignIn(const View& view, const Ref<ZuUser>& user) {
  welcomeP(view, user)
      ->whenResolvedDo([view](const Outcome& outcome) {
        if (!outcome.isData()) view->loginFailed();
      })
      ->attachTo(State::current().wanted);
}

void beginSignIn(const View& view, const std::string& identityUrl,
                 const std::optional<std::string>& provider) {
  Ref<HxLoginProcess>& process = State::current().process;
  process = make<HxLoginProcess>(identityUrl);
  if (!provider) {
    execute(view, process->translatePage("ivq_workflow"));
  } else if (*provider == "zorvaId") {
    // With a fixed provider, no address has to name it, so it is stored here. Otherwise
    // `webViewDidStartLoad` stores the one that it finds in an address.
    LkPrefs::set(kProvider, *provider);
    execute(view, process->translatePage("ivq_workflow_zorva"));
  }
}

// The view and the provider are taken by value, since this coroutine goes on after its caller has
// returned.
Running<void> followUserP(View view, std::optional<std::string> provider) {
  // `settled` turns a failure into an outcome, so a page is shown even without a network, with an
  // empty address for now.
  const Outcome found = co_await settled(authUrlP());
  const std::string identityUrl = found.isData() ? found[1].toText() : "";
  State& state = State::current();
  // Comes after the wait on purpose: if two calls overlap, the later one to get here closes the
  // other's watch, and a single one remains.
  if (state.userWatch) state.userWatch->close();
  state.userWatch = ZuAccountService::currentUserB()->onDataB([=, &state](User user) {
    // Stops what was begun for the previous user: a welcome that is still running, or the wait for
    // the network.
    state.wanted.clear();
    state.process = nullptr;  // or else a page could replace the user by another one
    if (user) return finishSignIn(view, *user);
    beginSignIn(view, identityUrl, provider);
    // Without a network, the page leads nowhere. It is shown again once the service answers.
    if (identityUrl.empty())
      askAgainP([] { return authUrlP(); })
          ->whenResolvedDo([=, &state] {
            // The process is null if the login view closed or a user signed in meanwhile; then no
            // page must appear. Otherwise the whole procedure starts again, now with the address.
            if (state.process) followUserP(view, provider);
          })
          ->attachTo(state.wanted);
  });
}

/// The id of the user who is signed in, if the tokens are valid; else absent.
Behavior<std::optional<std::string>> validUserIdB() {
  // Absent in two cases: there is no current user, or the user's connection isn't valid.
  return ZuAccountService::ofCurrentUserB<std::optional<std::string>>({}, [](ZuUser& user) {
    return user.hasValidConnectionToZuB()->mapB(
        [id = user.id()](bool isValid) { return isValid ? Value(id) : Value(); });
  });
}

Running<void> followValidityP(View view) {
  const Outcome found = co_await settled(authUrlP());
  if (!found.isData()) co_return view->receiveHasValidLogin(false, std::nullopt);
  validUserIdB()->onDataB([view](const std::optional<std::string>& userId) {
    view->receiveHasValidLogin(userId.has_value(), userId);
  });
}

}  // namespace

void TalLoginService::initLogin(const View& view, const std::optional<std::string>& provider) {
  // Remembered for the model's events, which come from screens that don't have the view.
  State::current().view = view;
  followUserP(view, provider);
}

void TalLoginService::webViewDidStartLoad(const View& view, std::string_view url) {
  // This copy keeps the process alive while it handles the address, even if the state drops it in
  // the meantime.
  const Ref<HxLoginProcess> process = State::current().process;
  // Without a sign-in under way, an address has no effect. This keeps a page from replacing the
  // user who is signed in.
  if (!process) return;
  // An address without a query is read as an empty one. From "…?authentication_service=zorva", the
  // provider "zorva" is stored.
  const HxURI::Query query = HxURI::parseQueryString(NyUri(url).query.value_or(""));
  if (auto named = query.find(kProvider); named != query.end())
    LkPrefs::set(kProvider, named->second);
  process->webViewDidStartLoadP(url)
      ->mapDataP([view, process](Value, bool, bool, std::string action, Value first, Value second) {
        execute(view, {action, first, second});
        return true;
      })
      ->runUntilDone();
}

void TalLoginService::webViewDidFinishLoad(const View& view) {
  view->modifyAnchorInWebView(HxLoginProcess::linkTargetScript());
}

// Later addresses are ignored, and the wait for the network shows no page any more. The watch on
// the user goes on.
void TalLoginService::loginClosing() { State::current().process = nullptr; }

void TalLoginService::hasValidLogin(const View& view) { followValidityP(view); }

Ref<HxModel> TalLoginService::model() {
  // For a single request: the promise fails if the service can't be reached. `urlB` below is for
  // the model's value, which stays absent until the address is known.
  auto urlP = [](std::string (*urlOf)(std::string_view base, std::string_view redirect)) {
    return authUrlP()->mapDataP(
        [urlOf](std::string, std::string base) { return urlOf(base, IdentityUrls::kRedirect); });
  };
  // The three addresses in the value derive from this one behavior, so they share its requests,
  // and closing it with the model is enough.
  const Behavior<std::optional<std::string>> base = askAgainB(
      [] { return authUrlP()->mapDataP([](std::string, std::string base) { return base; }); });
  auto urlB = [&](std::string (*urlOf)(std::string_view base, std::string_view redirect)) {
    return base->mapB([urlOf](const Value& known) {
      return known.isText() ? Value(urlOf(known.text(), IdentityUrls::kRedirect)) : Value();
    });
  };
  auto model = make<HxModel>(
      LkReactive::tableB(Table{{"facebook", urlB(IdentityUrls::facebookUrl)},
                               {"google", urlB(IdentityUrls::googleUrl)},
                               {"zorvaId", IdentityUrls::kOwnPage},
                               {"createAccount", urlB(IdentityUrls::createAccountUrl)}}));
  model->addCloseAction([base] { base->close(); });
  model->onOpen("facebookUrl", "returns the web address where a sign-in with Facebook starts",
                [urlP] { return AnyPromise(urlP(IdentityUrls::facebookUrl)); });
  model->onOpen("googleUrl", "returns the web address where a sign-in with Google starts",
                [urlP] { return AnyPromise(urlP(IdentityUrls::googleUrl)); });

  model->onEvent("initLogin(provider)", "shows the first page in the login view",
                 [](std::optional<std::string> provider) {
                   // Before the first `initLogin` there is no view, and the event does nothing.
                   if (const View view = State::current().view) initLogin(view, provider);
                 });
  model->onEvent("webViewDidStartLoad(url)",
                 "tells Talvo that the login view is about to load this address",
                 [](std::string_view url) {
                   if (const View view = State::current().view) webViewDidStartLoad(view, url);
                 });
  model->onEvent("webViewDidFinishLoad", "tells Talvo that the login view has loaded a page", [] {
    if (const View view = State::current().view) webViewDidFinishLoad(view);
  });
  model->onEvent("loginClosing", "tells Talvo that the login view closes", loginClosing);
  return model;
}

}  // namespace talvo
