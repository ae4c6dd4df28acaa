#include "accounts/ZuUser.h"

#include "accounts/LkOAuth2Impl.h"
#include "accounts/ServiceAnswer.h"
#include "accounts/ZuAccountService.h"
#include "accounts/ZuCatalogUrls.h"
#include "core/HxArguments_uuid.h"
#include "docstore/slots/HxDocStore.h"
#include "documents/UserFields.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "runtime/HxZString.h"
#include "util/LkJsonDecoder.h"

namespace talvo {

namespace {

struct Users final : ModuleState {
  WeakRegistry<std::string, ZuUser> byId;
};

std::string checked(std::string_view userId) {
  if (!HxArguments_uuid::isUuid(userId))
    throw Error("ZuUser: must initialize with a valid user UUID");
  return std::string(userId);
}

}  // namespace

Ref<ZuUser> ZuUser::make(std::string_view userId) {
  auto& users = Universe::current().state<Users>().byId;
  if (Ref<ZuUser> known = users.find(userId)) return known;
  Ref<ZuUser> made = talvo::make<ZuUser>(userId);
  users.set(made->id(), made.get());
  // Only now, because the request may look for this same user, for example during a sign-out.
  made->refreshP();
  return made;
}

ZuUser::ZuUser(std::string_view userId)
    : id_(checked(userId)),
      documents_(DocumentStore::open(id_)),
      session_(talvo::make<LkOAuth2Session>(id_)),
      log_(LkLogging::log("ZuUser")) {
  closeWhenUnused();
}

void ZuUser::onClose() {
  WithStates::onClose();
  refreshEnds_.cancel();
  documents_.close();
  session_->close();
}

Behavior<bool> ZuUser::isCurrentUserB() {
  return ZuAccountService::currentUserIdB()->mapB(
      [id = id_](Value current) { return current == id; });
}

Behavior<Value, bool> ZuUser::fieldB(std::string_view field) {
  return documents().fieldValueB(UserFields::kType, id_, field);
}

Behavior<std::string> ZuUser::nameB(std::string_view field) {
  return fieldB(field)->mapB([](Value name) {
    if (name.isText()) return std::string(name.text());
    return HxZString::fromZString("$$$/ZuAccountService/User/Unknown=(unknown)");
  });
}

Behavior<std::string> ZuUser::emailB() {
  return fieldB("email")->mapB([](Value email) { return email.textOrEmpty(); });
}

Behavior<std::optional<std::string>> ZuUser::accountStatusB() {
  return fieldB("status")->mapB([&log = log_](Value status) {
    log.debug("account status: %s", status);
    return status.isText() ? std::optional(std::string(status.text())) : std::nullopt;
  });
}

Promise<Value> ZuUser::userInfoP() {
  return documents().docValueOnceP(UserFields::kType, id_)->mapDataP([](Value user) {
    return user;
  });
}

// The profile.

AnyPromise ZuUser::fetchP(bool ignoresCurrentUser) {
  const std::string url = ZuCatalogUrls::baseServerUrl() + "/v1.0/accounts/" + id_;
  AnyPromise answer;
  if (ignoresCurrentUser || ZuAccountService::getCurrentUserId() == id_) {
    answer = getP(url);
  } else {
    // The profile of another user is requested by whoever is signed in, as soon as somebody is.
    answer = LkReactivePromiseBridge::behaviorToPromise(
                 ZuAccountService::currentUserIdB(),
                 [](const std::optional<std::string>& current) { return current.has_value(); })
                 ->mapDataP([url](const std::optional<std::string>& current) {
                   return make(*current)->getP(url);
                 });
  }
  return answer->mapP(&LkJsonDecoder::decodeWebSafeJson_stripNullP);
}

void ZuUser::storeProfile(const Value& profile) {
  if (hasBeenOrWillBeClosed() || !profile.isTable()) return;
  // Settings are sent to the service before they are stored here, so a changed profile has them.
  documents().setServerValueP(UserFields::kType, id_, profile.table(),
                              Table{{"clearLocalOverlay", true}});
}

ZuUser::Profile ZuUser::refreshP(bool ignoresCurrentUser) {
  if (refresh_ && !ignoresCurrentUser && !refresh_->isCanceled()) {
    wantsRefresh_ = true;
    return refresh_;
  }
  auto take = [weak = Weak(this), before = ZuAccountService::getCurrentUserId()](
                  const Outcome& outcome) -> Resolution {
    Ref<ZuUser> self = weak.lock();
    if (!self) return outcome;
    self->refreshEnds_ = HxTimer::alarmAfter(5, [self = self.get()] { self->endRefresh(); });
    if (outcome.isData()) {
      // The profile of somebody who has signed out meanwhile isn't stored.
      if (!before || before == ZuAccountService::getCurrentUserId()) self->storeProfile(outcome[0]);
      return outcome;
    }
    const ServiceAnswer answer(outcome);
    self->log_.info("refreshP got an error: %s", answer.reason());
    if (answer.httpStatus) return outcome;
    return self->userInfoP();
  };
  refresh_ = Profile(fetchP(ignoresCurrentUser)->mapP(take))->runUntilDoneP();
  return refresh_;
}

void ZuUser::endRefresh() {
  refresh_ = nullptr;
  if (std::exchange(wantsRefresh_, false)) refreshP();
}

ZuUser& ZuUser::clearCaches() {
  refresh_ = nullptr;
  refreshEnds_.cancel();
  return *this;
}

// The account.

Event ZuUser::putE(std::string_view url, const Value& data, HttpOptions options) {
  options.returnHttpErrorsAsStatusCode = true;
  return LkReactivePromiseBridge::promiseToEvent(putP(url, data, options));
}

Promise<std::string, std::string> ZuUser::getAccessTokenRefreshTokenFromIvqP(std::string url,
                                                                             std::string form) {
  const HttpOptions options{
      .requestMethod = "POST",
      .requestHeaders = {{"Content-Type", "application/x-www-form-urlencoded"}, {"Accept", "*/*"}}};
  const auto [body, info] = co_await LkOAuth2Impl::sendSecretP(url, form, options);
  if (ServiceAnswer({body, info}).httpStatus != 200) co_return Outcome::error(body->view());
  const Value answer = LkJsonDecoder::decodeWebSafeJson(body, /*quiet=*/true);
  const Table tokens = answer.tableOrEmpty();
  if (!tokens["access_token"].isText() || !tokens["refresh_token"].isText())
    co_return Outcome::error("The identity service has sent no tokens");
  co_return {tokens["access_token"].toText(), tokens["refresh_token"].toText()};
}

Running<std::string> ZuUser::logoutP() {
  log_.info("attempting to log out user %s", id_);
  // Somebody else may have signed in since.
  if (ZuAccountService::getCurrentUserId() == id_) ZuAccountService::setCurrentUser(std::nullopt);
  // Edits of the profile are dropped with it. If they were in conflict with its deletion, the
  // profile would be in the diagnostic reports of whoever signs in next.
  documents().setServerValueP(UserFields::kType, id_, Table{{"_deleted", true}},
                              Table{{"clearLocalOverlay", true}});
  return session_->logoutP();
}

Running<Ref<DataBlob>, Table> ZuUser::deleteAccountP() {
  return getP(ZuCatalogUrls::baseAdminServerUrl() + "/v1.0/accounts/" + id_,
              {.requestMethod = "DELETE"})
      ->runUntilDoneP();
}

}  // namespace talvo
