#include "accounts/ZuUserSettings.h"

#include "accounts/ServiceAnswer.h"
#include "accounts/ZuCatalogUrls.h"
#include "core/JsonNull.h"
#include "core/LkTableUtils.h"
#include "documents/UserFields.h"
#include "kernel/NyUri.h"
#include "reactive/ChangeQueue.h"
#include "reactive/SharedBehavior.h"
#include "util/LkDate.h"
#include "util/LkJsonEncoder.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using LkTableUtils::derefOpt;

struct Counts {
  int64_t onService = -1;
  int64_t onDevice = -1;
};

struct State {
  SharedBehavior<Value> optIn;
  /// The value that was set here, until the service has confirmed it.
  Variable<Value> localOptIn{Value()};
  std::map<std::string, Counts> downloaded;  // as last known, by catalog
  ChangeQueue pendingUploads;
  ChangeQueue registrations;
};

Log& log() { return LkLogging::log("ZuUser"); }

std::string accountUrl(ZuUser& user) {
  return ZuCatalogUrls::baseServerUrl() + "/v1.0/accounts/" + user.id();
}
HttpOptions jsonOptions(const char* method) {
  return {.requestMethod = method, .requestHeaders = {{"Content-Type", "application/json"}}};
}

/// Changes one setting on the service.
Running<void> changeSettingP(ZuUser& user, const Table& setting) {
  return user
      .putP(accountUrl(user) + "/settings",
            LkJsonEncoder::encodeZuUploadJson(Table{{"talvo", setting}}), jsonOptions("POST"))
      ->mapDataP([] { return true; });
}

Running<void> editUserP(ZuUser& user, const Table& overlay) {
  return user.documents().editP(UserFields::kType, user.id(), overlay);
}
constexpr const char* kPendingUploads = "pending_upload_count";

Table local(const char* key, const std::string& catalogId, const Value& value) {
  return {{"_localOnly", Table{{key, Table{{catalogId, value}}}}}};
}

Value setting(const Value& user, const char* name) {
  return derefOpt(user, "settings", "talvo", name);
}

Behavior<Value> fieldB(ZuUser& user, const std::string& path) {
  return user.documents().fieldB(UserFields::kType, user.id(), path);
}

/// Returns a number that the service has set for the account.
Promise<int64_t> numberP(ZuUser& user, const Field<int64_t>& field, int64_t otherwise) {
  return user.userInfoP()->mapDataP([=](Value document) {
    return document.isTable() ? field.in(document.table()).value_or(otherwise) : otherwise;
  });
}

constexpr const char* kRegistration = "device_token";  // its URL

/// Ends push messages to this device.
Promise<void> removeRegistrationP(ZuUser& user) {
  const Value address = derefOpt(co_await user.userInfoP(), "_localOnly", kRegistration);
  if (!address.isText()) co_return;
  HttpOptions options = jsonOptions("DELETE");
  options.returnHttpErrorsAsData = true;
  // The service may have moved since.
  const std::string url = ZuCatalogUrls::baseServerUrl() + NyUri(address.text()).rawPath;
  const ServiceAnswer answer = co_await settled(user.getP(url, options));
  if (answer.isDeleted())
    co_return co_await editUserP(
        user, {{"_localOnly", Table{{kRegistration, Table{{"_delete", true}}}}}});
  // Perhaps this request has shown that the user's tokens are invalid.
  const Outcome token = co_await settled(user.session().getAccessTokenP());
  if (LkOAuth2Session::isWithoutTokens(token)) co_await Outcome::error("no_token");
  const std::string code = answer.httpStatus ? std::to_string(answer.httpStatus) : "(nil)";
  log().error("deleteDeviceToken: status %s, data %s, headers %s", code, answer.body(),
              answer.info());
  co_await Outcome::error("deleteDeviceToken: error deleting token from Zu status_code: " + code);
}

/// Registers this device for push messages, with the data that the service asks for. The earlier
/// registration is removed first. Otherwise the URL of one that can't be removed would be lost, and
/// the device would still get messages for a user who has signed out.
Promise<void> registerP(ZuUser& user, Table registration) {
  co_await removeRegistrationP(user);
  const ServiceAnswer answer =
      co_await user.putP(accountUrl(user) + "/devices",
                         LkJsonEncoder::encodeZuUploadJson(registration), jsonOptions("POST"));
  const Value address = answer.header("Location");
  if (answer.httpStatus != 201 || !address.isText())
    co_await Outcome::error(answer.body().toText());
  co_await editUserP(user, {{"_localOnly", Table{{kRegistration, address}}}});
}

Promise<int64_t> addPendingP(ZuUser& user, std::string catalogId, int64_t added) {
  const Value document = co_await user.userInfoP();
  const Value known = derefOpt(document, "_localOnly", kPendingUploads, catalogId);
  const int64_t sum = (known.isNumber() ? static_cast<int64_t>(known.number()) : 0) + added;
  co_await editUserP(user, local(kPendingUploads, catalogId, sum));
  co_return sum;
}

}  // namespace

// Settings on the service.

Running<void> ZuUserSettings::setActivityBookmarkP(ZuUser& user, std::string catalogId,
                                                   std::string bookmark) {
  log().debug("activity bookmark of catalog %s: %s", catalogId, bookmark);
  const Table bookmarks{{"activity_bookmarks", Table{{catalogId, bookmark}}}};
  co_await changeSettingP(user, bookmarks);
  co_await editUserP(user, {{"settings", Table{{"talvo", bookmarks}}}, {"_localOnly", bookmarks}});
}

Behavior<Value> ZuUserSettings::getActivityBookmarkB(ZuUser& user, const std::string& catalogId) {
  return fieldB(user, "settings/talvo/activity_bookmarks/" + catalogId);
}

Behavior<Value> ZuUserSettings::vantrelOptInB(ZuUser& user) {
  State& state = user.state<State>();
  return state.optIn.get([&] {
    const Behavior<Value> stored =
        user.documents().docValueB(UserFields::kType, user.id())->mapB([&state](Value document) {
          state.localOptIn.set({});
          return setting(document, "vantrelOptIn");
        });
    Behavior<Value> both(LkReactive::callB(
        [](Value local, Value stored) { return local.isAbsent() ? stored : local; },
        {state.localOptIn, stored}));
    (*both).addCloseTarget(stored.get());
    return both;
  });
}

Promise<Value> ZuUserSettings::vantrelOptInP(ZuUser& user) {
  return user.userInfoP()->mapDataP([](Value user) { return setting(user, "vantrelOptIn"); });
}

Running<void> ZuUserSettings::setVantrelOptInP(ZuUser& user, std::optional<bool> isIn) {
  const Value value = isIn ? Value(*isIn) : JsonNull::value();
  user.state<State>().localOptIn.set(value);
  return changeSettingP(user, {{"vantrelOptIn", value}});
}

Promise<Table> ZuUserSettings::deviceClassesUsedP(ZuUser& user) {
  return user.userInfoP()->mapDataP([](Value document) {
    Table used;
    for (const char* device : {"computer", "phone", "tablet", "web"})
      used.set(device, setting(document, ("timestamp_" + std::string(device)).c_str()));
    return used;
  });
}

Running<void> ZuUserSettings::setDeviceClassUsedP(ZuUser& user, const std::string& deviceClass,
                                                  std::optional<std::string> time) {
  return changeSettingP(
      user, {{"timestamp_" + deviceClass, time ? *time : LkDate::timeInIso8601Format()}});
}

Running<void> ZuUserSettings::DEBUG_clearDeviceClassUsedP(ZuUser& user,
                                                          const std::string& deviceClass) {
  return changeSettingP(user, {{"timestamp_" + deviceClass, JsonNull::value()}});
}

Promise<int64_t> ZuUserSettings::collaboratorLimitP(ZuUser& user) {
  return numberP(user, UserFields::catalogUsersLimit, 50);
}
Promise<int64_t> ZuUserSettings::daysToNotifyLocallyWithoutAppLaunchP(ZuUser& user) {
  return numberP(user, UserFields::daysUntilReminder, 14);
}

// Counts.

Running<void> ZuUserSettings::setDownloadBookmarkP(ZuUser& user, std::string catalogId,
                                                   int64_t count, bool doneCounting) {
  log().debug("download bookmark of catalog %s: %d, done counting: %s", catalogId, count,
              doneCounting ? "YES" : "NO");
  Counts& known = user.state<State>().downloaded[catalogId];
  const Table progress{{"download_progress", Table{{catalogId, count}}}};
  const bool isNewToService = doneCounting && known.onService < count;
  Table overlay;
  if (isNewToService) overlay.set("settings", Table{{"talvo", progress}});
  if (known.onDevice < count) overlay.set("_localOnly", progress);
  if (isNewToService) known.onService = count;
  known.onDevice = std::max(known.onDevice, count);

  if (isNewToService) co_await changeSettingP(user, progress);
  if (!overlay.empty()) co_await editUserP(user, overlay);
}

Behavior<Value, int64_t> ZuUserSettings::getDownloadBookmarkB(ZuUser& user,
                                                              const std::string& catalogId) {
  return Behavior<Value, int64_t>(AnyBehavior(
      user.documents()
          .docValueB(UserFields::kType, user.id())
          ->get()
          ->mapB([catalogId, user = Weak(&user)](Value document) -> Values {
            if (!document.isTable()) return {Value()};  // it hasn't been read yet
            const Value service = derefOpt(setting(document, "download_progress"), catalogId);
            const Value device = derefOpt(document, "_localOnly", "download_progress", catalogId);
            const Values counts{service.isNumber() ? service : false,
                                device.isNumber() ? device : 0};
            if (Ref<ZuUser> open = user.lock()) {
              Counts& known = open->state<State>().downloaded[catalogId];
              if (service.isNumber()) known.onService = static_cast<int64_t>(service.number());
              if (device.isNumber()) known.onDevice = static_cast<int64_t>(device.number());
            }
            return counts;
          })));
}

Behavior<int64_t> ZuUserSettings::getPendingUploadCountB(ZuUser& user,
                                                         const std::string& catalogId) {
  return fieldB(user, "_localOnly/" + std::string(kPendingUploads) + "/" + catalogId)
      ->mapB([](Value count) {
        return count.isNumber() ? static_cast<int64_t>(count.number()) : int64_t{0};
      });
}

Running<int64_t> ZuUserSettings::addToPendingUploadCountP(ZuUser& user,
                                                          const std::string& catalogId,
                                                          int64_t added) {
  return user.state<State>().pendingUploads.addP(
      [=, user = Ref(&user)] { return addPendingP(*user, catalogId, added); });
}

Running<void> ZuUserSettings::resetPendingUploadCountP(ZuUser& user, const std::string& catalogId) {
  return user.state<State>().pendingUploads.addP(
      [=, user = Ref(&user)] { return editUserP(*user, local(kPendingUploads, catalogId, 0)); });
}

// Push messages.

Running<void> ZuUserSettings::registerDeviceTokenP(ZuUser& user, std::string_view appId,
                                                   std::string_view pushEnvironment,
                                                   const Value& token) {
  const Table registration{{"push_env", pushEnvironment},
                           {"app_id", appId},
                           {"device_token", LkStringUtils::convertToHex(token.toText())}};
  return user.state<State>().registrations.addP(
      [=, user = Ref(&user)] { return registerP(*user, registration); });
}

Running<void> ZuUserSettings::deleteDeviceTokenP(ZuUser& user) {
  return user.state<State>().registrations.addP(
      [user = Ref(&user)] { return removeRegistrationP(*user); });
}

}  // namespace talvo
