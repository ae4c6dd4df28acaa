#include "accounts/ZuAccountService.h"

#include "accounts/HxIvqAppIdentity.h"
#include "accounts/IdentityUrls.h"
#include "accounts/ServiceAnswer.h"
#include "accounts/ZuCatalogUrls.h"
#include "core/HxArguments_uuid.h"
#include "docstore/slots/HxDocStore.h"
#include "documents/UserFields.h"
#include "reactive/ChangeQueue.h"
#include "runtime/HxZString.h"
#include "util/LkJsonDecoder.h"
#include "util/LkPrefs.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using CurrentUser = Behavior<std::optional<Ref<ZuUser>>>;

constexpr const char* kCurrentUser = "currentUserId";
constexpr const char* kIdentityUrl = "ivqBaseUrl";

struct State final : ModuleState {
  static State& current() { return Universe::current().state<State>(); }
  void releaseObjects() override {
    user = nullptr;
    if (session) session->close();
    session = nullptr;
    signIns = {};
  }
  CurrentUser user;
  /// The session of the last sign-in. Holding it keeps its worker running.
  Ref<LkOAuth2Session> session;
  ChangeQueue signIns;
  Log& log = LkLogging::log("ZuAccountService");
};

/// Returns a URL for the account that the token belongs to. The service knows it by an id of zeros.
std::string ownAccountUrl() {
  return ZuCatalogUrls::baseServerUrl() + "/v1.0/accounts/" + std::string(32, '0');
}

/// Reads the stored profile. The coroutine holds the user until then.
Promise<Value> storedProfileP(ZuUser& user) { co_return co_await user.userInfoP(); }

/// Stores a user's profile and tokens, and returns the user's id.
Promise<std::string> storeUserP(Value profile, std::string accessToken, std::string refreshToken) {
  const std::string urn = profile.isTable() ? profile.table()["id"].toText() : std::string();
  const std::string id = urn.substr(urn.size() < 32 ? 0 : urn.size() - 32);
  if (!HxArguments_uuid::isUuid(std::string_view(id)))
    co_return Outcome::error("info packet from Zu was missing user ID");
  State& state = State::current();
  state.log.info("token corresponds to user %s", id);
  const DocumentStore::Opened documents = DocumentStore::open(id);
  const Outcome stored =
      co_await settled(documents.store->setServerValueP(UserFields::kType, id, profile.table()));
  documents.close();
  if (!stored.isData()) co_return stored;
  // The tokens are stored last, so that a sign-in that fails leaves none.
  if (state.session) state.session->close();
  state.session = make<LkOAuth2Session>(id);
  // If the keychain fails, people can sign in all the same. The tokens then last until the program
  // ends.
  (void)co_await settled(state.session->storeTokensP(refreshToken, accessToken));
  co_return id;
}

/// Signs in the user whose tokens these are, and signs out the previous one.
Promise<void> signInP(std::string accessToken, std::string refreshToken) {
  // Only the service itself can say whose tokens these are.
  const HttpOptions options{.requestHeaders = {{"Authorization", "Bearer " + accessToken}},
                            .followRedirects = false};
  const Outcome profile =
      co_await settled(HxHttpClient::getP(ownAccountUrl(), options)
                           ->mapP(&LkJsonDecoder::decodeWebSafeJson_stripNullP));
  Outcome user = profile;
  if (profile.isData()) user = co_await settled(storeUserP(profile[0], accessToken, refreshToken));
  const Value before = LkPrefs::get(kCurrentUser);
  const Value now = user.isData() ? user[0] : Value();
  LkPrefs::set(kCurrentUser, now);
  if (before.isText() && before != now) ZuUser::make(before.text())->logoutP();
  co_await user;
}

Promise<std::string, std::string> authUrlP() {
  const HttpOptions options{.requestHeaders = {{"Authorization", "Bearer"}},
                            .returnHttpErrorsAsData = true};
  const ServiceAnswer answer = co_await HxHttpClient::getP(ownAccountUrl(), options);
  if (answer.httpStatus != 401)
    co_return Outcome::error("Unexpected HTTP response status: " + answer.reason());
  auto url = IdentityUrls::authUrlIn(answer.info().table());
  if (!url) co_return Outcome::error("WWW-Authenticate header missing or auth_url field missing");
  const std::string clientId = HxIvqAppIdentity::getClientIdAndSecret().clientId;
  for (const char* placeholder : {"SpindaraTest1", "BrasswickTest1"})
    LkStringUtils::replaceAll(*url, placeholder, clientId);
  *url += "&locale=" + IdentityUrls::locale();
  const auto base = IdentityUrls::baseOf(*url);
  LkPrefs::set(kIdentityUrl, base ? Value(*base) : Value());
  co_return {*url, base.value_or("")};
}

}  // namespace

CurrentUser ZuAccountService::currentUserB() {
  State& state = State::current();
  if (!state.user) {
    state.user = CurrentUser(
        AnyBehavior(LkPrefs::prefB(kCurrentUser)->mapB([&log = state.log](Value id) -> Value {
          log.info("new currentUserId = %s", id);
          return id.isText() ? Value(ZuUser::make(id.text())) : Value();
        })));
  }
  return state.user->relayB();
}

Behavior<std::optional<std::string>> ZuAccountService::currentUserIdB() {
  return Behavior<std::optional<std::string>>(AnyBehavior(LkPrefs::prefB(kCurrentUser)));
}

std::optional<std::string> ZuAccountService::getCurrentUserId() {
  const Value id = LkPrefs::get(kCurrentUser);
  return id.isText() ? std::optional(std::string(id.text())) : std::nullopt;
}

std::optional<Ref<ZuUser>> ZuAccountService::currentUser() {
  auto id = getCurrentUserId();
  return id ? std::optional(ZuUser::make(*id)) : std::nullopt;
}

Ref<ZuUser> ZuAccountService::neededUser() {
  if (auto user = currentUser()) return *user;
  throw Error(HxZString::fromZString(
      "$$$/ZuAccountService/SignedOut=You have signed out. Please sign in and try again."));
}

void ZuAccountService::setCurrentUser(std::optional<std::string_view> userId) {
  if (userId && !HxArguments_uuid::isUuid(*userId))
    throw Error("ZuAccountService.setCurrentUser: zuUserId is invalid (must be UUID or nil)");
  LkPrefs::set(kCurrentUser, userId ? Value(*userId) : Value());
}

Behavior<std::string> ZuAccountService::currentUserFullNameB() {
  return ofCurrentUserB<std::string>(
      HxZString::fromZString("$$$/ZuAccountService/User/NotLoggedIn=(not logged in)"),
      [](ZuUser& user) { return user.fullNameB(); });
}
Behavior<std::string> ZuAccountService::currentUserEmailB() {
  return ofCurrentUserB<std::string>("", [](ZuUser& user) { return user.emailB(); });
}
Behavior<std::string> ZuAccountService::currentUserAccountStatusB() {
  return ofCurrentUserB<std::string>("", [](ZuUser& user) {
    return user.accountStatusB()->mapB(
        [](std::optional<std::string> status) { return status.value_or(""); });
  });
}

Promise<Value> ZuAccountService::userInfoP(std::string_view userId) {
  if (userId.empty()) throw Error("ZuAccountService.userInfoP: no userId specified");
  return storedProfileP(*ZuUser::make(userId));
}

Promise<std::string> ZuAccountService::getCurrentUserAccessTokenP() {
  return neededUser()->session().getAccessTokenP();
}

std::string ZuAccountService::getIvqBaseUrl() { return LkPrefs::get(kIdentityUrl).textOrEmpty(); }

Promise<std::string, std::string> ZuAccountService::getIvqAuthUrlP() {
  State::current().log.info("ZuAccountService.getIvqAuthUrlP called via %s", ":traceback:");
  return authUrlP();
}

Running<void> ZuAccountService::storeNewIvqCredentialsP(const std::string& accessToken,
                                                        const std::string& refreshToken) {
  State& state = State::current();
  state.log.info("new credentials have come");
  return state.signIns.addP([=] { return signInP(accessToken, refreshToken); });
}

}  // namespace talvo
