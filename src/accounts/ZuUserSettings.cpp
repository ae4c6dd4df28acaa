#include "accounts/ZuUserSettings.h"

#include "accounts/ServiceAnswer.h"
#include "accounts/ZuCatalogUrls.h"
#include "core/JsonNull.h"
#include "core/LkTableUtils.h"
#include "documents/UserFields.h"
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
  /// What was set here, until the service tells.
  Variable<Value> localOptIn{Value()};
  std::map<std::string, Counts> downloaded;  // as last known, by catalog
  AnyPromise pendingUpload;                  // the last update of those counts
};

std::string accountUrl(ZuUser& user) {
  return ZuCatalogUrls::baseServerUrl() + "/v1.0/accounts/" + user.id();
}
HttpOptions jsonOptions(const char* method) {
  return {.requestMethod = method, .requestHeaders = {{"Content-Type", "application/json"}}};
}

/// Changes one setting on the service.
Promise<void> settingP(ZuUser& user, const Table& setting) {
  return user
      .putP(accountUrl(user) + "/settings",
            LkJsonEncoder::encodeZuUploadJson(Table{{"talvo", setting}}), jsonOptions("POST"))
      ->mapDataP([] { return true; });
}

Promise<void> changeP(ZuUser& user, const Table& overlay) {
  return user.documents().applyOverlayToDocumentP(
      {{"docType", UserFields::kType}, {"docId", user.id()}, {"overlay", overlay}});
}
Table local(const char* key, const std::string& catalogId, const Value& value) {
  return {{"_localOnly", Table{{key, Table{{catalogId, value}}}}}};
}

Value setting(const Value& user, const char* name) {
  return derefOpt(user, "settings", "talvo", name);
}

Behavior<Value, bool> fieldB(ZuUser& user, const std::string& path) {
  return user.documents().fieldValueB(UserFields::kType, user.id(), path);
}

/// What the service sets for the account.
Promise<int64_t> numberP(ZuUser& user, const Field<int64_t>& field, int64_t otherwise) {
  return user.userInfoP()->mapDataP([=](Value document) {
    return document.isTable() ? field.in(document.table()).value_or(otherwise) : otherwise;
  });
}

/// One after the other, so that none is lost.
template <class F>
auto inTurnP(ZuUser& user, F change) {
  AnyPromise& last = user.state<State>().pendingUpload;
  if (!last) last = LkPromises::resolvedPromiseP(Outcome::data(true));
  auto next = last->mapP([change](const Outcome&) { return change(); })->runUntilDoneP();
  last = next;
  return next;
}

// Registrations for push messages, by their addresses. One that couldn't be removed stays known.

constexpr const char* kToken = "device_token";
constexpr const char* kOldTokens = "old_device_tokens";

Promise<void> removeRegistrationP(const Ref<ZuUser>& user, const std::string& address) {
  HttpOptions options = jsonOptions("DELETE");
  options.returnHttpErrorsAsData = true;
  return Promise<void>(
      user->getP(address, options)->mapP([user](const ServiceAnswer& answer) -> Resolution {
        if (answer.isDeleted()) return Outcome::data(true);
        const std::string code = answer.httpStatus ? std::to_string(answer.httpStatus) : "(nil)";
        // It may be this request by which the user's tokens turned out to be void.
        return user->session().getAccessTokenP()->mapP([code](const Outcome& token) {
          return Outcome::error(
              LkOAuth2Session::isWithoutTokens(token)
                  ? "no_token"
                  : "deleteDeviceToken: error deleting token from Zu status_code: " + code);
        });
      }));
}

/// Removes all registrations but one, and forgets those that are gone.
Promise<void> removeOthersP(const Ref<ZuUser>& user, const std::string& kept) {
  return Promise<void>(user->userInfoP()->mapDataP([=](Value document) {
    Table addresses;
    auto add = [&](const Value& address) {
      if (address.isText() && address != kept) addresses.append(address);
    };
    add(derefOpt(document, "_localOnly", kToken));
    if (Value old = derefOpt(document, "_localOnly", kOldTokens); old.isTable())
      for (auto [address, known] : old.table()) add(address);
    return LkPromises::allP(
        [=](std::string address) {
          return removeRegistrationP(user, address)->mapDataP([=] {
            const Value gone = Table{{"_delete", true}};
            Table overlay{{kOldTokens, Table{{address, gone}}}};
            if (derefOpt(document, "_localOnly", kToken) == address && kept.empty())
              overlay.set(kToken, gone);
            return changeP(*user, {{"_localOnly", overlay}});
          });
        },
        addresses);
  }));
}

}  // namespace

// On the service.

Running<void> ZuUserSettings::setActivityBookmarkP(ZuUser& user, const std::string& catalogId,
                                                   std::string_view bookmark) {
  const Table bookmarks{{"activity_bookmarks", Table{{catalogId, bookmark}}}};
  return Promise<void>(settingP(user, bookmarks)->mapDataP([=, user = Ref(&user)] {
           return changeP(*user,
                          {{"settings", Table{{"talvo", bookmarks}}}, {"_localOnly", bookmarks}});
         }))
      ->runUntilDoneP();
}

Behavior<Value> ZuUserSettings::getActivityBookmarkB(ZuUser& user, const std::string& catalogId) {
  return fieldB(user, "settings/talvo/activity_bookmarks/" + catalogId)->mapB([](Value bookmark) {
    return bookmark;
  });
}

Behavior<Value> ZuUserSettings::vantrelOptInB(ZuUser& user) {
  State& state = user.state<State>();
  return state.optIn.get([&] {
    AnyBehavior stored =
        user.documents().docValueB(UserFields::kType, user.id())->mapB([&state](Value document) {
          state.localOptIn.set({});
          return setting(document, "vantrelOptIn");
        });
    AnyBehavior both = LkReactive::callB(
        [](Value local, Value stored) { return local.isAbsent() ? stored : local; },
        {state.localOptIn, stored});
    both->addCloseTarget(stored.get());
    return Behavior<Value>(both);
  });
}

Promise<Value> ZuUserSettings::vantrelOptInP(ZuUser& user) {
  return user.userInfoP()->mapDataP([](Value user) { return setting(user, "vantrelOptIn"); });
}

Promise<void> ZuUserSettings::setVantrelOptInP(ZuUser& user, std::optional<bool> isIn) {
  const Value value = isIn ? Value(*isIn) : JsonNull::value();
  user.state<State>().localOptIn.set(value);
  return settingP(user, {{"vantrelOptIn", value}})->runUntilDoneP();
}

Promise<Table> ZuUserSettings::deviceClassesUsedP(ZuUser& user) {
  return user.userInfoP()->mapDataP([](Value document) {
    Table used;
    for (const char* device : {"computer", "phone", "tablet", "web"})
      used.set(device, setting(document, ("timestamp_" + std::string(device)).c_str()));
    return used;
  });
}

Promise<void> ZuUserSettings::setDeviceClassUsedP(ZuUser& user, const std::string& deviceClass,
                                                  std::optional<std::string> time) {
  return settingP(user,
                  {{"timestamp_" + deviceClass, time ? *time : LkDate::timeInIso8601Format()}})
      ->runUntilDoneP();
}

Promise<void> ZuUserSettings::DEBUG_clearDeviceClassUsedP(ZuUser& user,
                                                          const std::string& deviceClass) {
  return settingP(user, {{"timestamp_" + deviceClass, JsonNull::value()}})->runUntilDoneP();
}

Promise<int64_t> ZuUserSettings::collaboratorLimitP(ZuUser& user) {
  return numberP(user, UserFields::catalogUsersLimit, 50);
}
Promise<int64_t> ZuUserSettings::daysToNotifyLocallyWithoutAppLaunchP(ZuUser& user) {
  return numberP(user, UserFields::daysUntilReminder, 14);
}

// Counts.

Promise<void> ZuUserSettings::setDownloadBookmarkP(ZuUser& user, const std::string& catalogId,
                                                   int64_t count, bool doneCounting) {
  Counts& known = user.state<State>().downloaded[catalogId];
  const Table progress{{"download_progress", Table{{catalogId, count}}}};
  Table overlay;
  Promise<void> sent(Outcome::data(true));
  if (doneCounting && known.onService < count) {
    known.onService = count;
    overlay.set("settings", Table{{"talvo", progress}});
    sent = settingP(user, progress);
  }
  if (known.onDevice < count) {
    known.onDevice = count;
    overlay.set("_localOnly", progress);
  }
  if (overlay.empty()) return sent;
  return Promise<void>(sent->mapDataP([=, user = Ref(&user)] { return changeP(*user, overlay); }))
      ->runUntilDoneP();
}

Behavior<Value, int64_t> ZuUserSettings::getDownloadBookmarkB(ZuUser& user,
                                                              const std::string& catalogId) {
  return Behavior<Value, int64_t>(AnyBehavior(
      user.documents()
          .docValueB(UserFields::kType, user.id())
          ->get()
          ->mapB([catalogId, user = Weak(&user)](Value document) -> Values {
            const Value service = derefOpt(setting(document, "download_progress"), catalogId);
            const Value device = derefOpt(document, "_localOnly", "download_progress", catalogId);
            const Values counts{service.isNumber() ? service : false,
                                device.isNumber() ? device : 0};
            if (Ref<ZuUser> open = user.lock(); open && document.isTable()) {
              Counts& known = open->state<State>().downloaded[catalogId];
              if (service.isNumber()) known.onService = static_cast<int64_t>(service.number());
              if (device.isNumber()) known.onDevice = static_cast<int64_t>(device.number());
            }
            return counts;
          })));
}

Behavior<int64_t> ZuUserSettings::getPendingUploadCountB(ZuUser& user,
                                                         const std::string& catalogId) {
  return fieldB(user, "_localOnly/pending_upload_count/" + catalogId)->mapB([](Value count) {
    return count.isNumber() ? static_cast<int64_t>(count.number()) : int64_t{0};
  });
}

Running<int64_t> ZuUserSettings::addToPendingUploadCountP(ZuUser& user,
                                                          const std::string& catalogId,
                                                          int64_t added) {
  return Promise<int64_t>(inTurnP(user, [=, user = Ref(&user)] {
    return AnyPromise(user->userInfoP()->mapDataP([=](Value document) {
      const Value known = derefOpt(document, "_localOnly", "pending_upload_count", catalogId);
      const int64_t sum = (known.isNumber() ? static_cast<int64_t>(known.number()) : 0) + added;
      return changeP(*user, local("pending_upload_count", catalogId, sum))->mapDataP([sum] {
        return sum;
      });
    }));
  }));
}

Running<void> ZuUserSettings::resetPendingUploadCountP(ZuUser& user, const std::string& catalogId) {
  return Promise<void>(inTurnP(user, [=, user = Ref(&user)] {
    return AnyPromise(changeP(*user, local("pending_upload_count", catalogId, 0)));
  }));
}

// Push messages.

Promise<void> ZuUserSettings::registerDeviceTokenP(ZuUser& user, std::string_view appId,
                                                   std::string_view pushEnvironment,
                                                   const Value& token) {
  const Table body{{"push_env", pushEnvironment},
                   {"app_id", appId},
                   {"device_token", LkStringUtils::convertToHex(token.toText())}};
  return Promise<void>(
             user.putP(accountUrl(user) + "/devices", LkJsonEncoder::encodeZuUploadJson(body),
                       jsonOptions("POST"))
                 ->mapDataP([user = Ref(&user)](Ref<DataBlob> body, Table info) -> Resolution {
                   const ServiceAnswer answer({body, info});
                   const Value location = answer.header("Location");
                   if (answer.httpStatus != 201 || !location.isText())
                     return Outcome::error(body->toText());
                   const std::string address(location.text());
                   // The new one first, with the old one beside it: no sign-out misses any.
                   return user->userInfoP()
                       ->mapDataP([=](Value document) {
                         Table overlay{{kToken, address}};
                         if (Value old = derefOpt(document, "_localOnly", kToken); old.isText())
                           overlay.set(kOldTokens, Table{{old, true}});
                         return changeP(*user, {{"_localOnly", overlay}});
                       })
                       ->mapDataP([=] {
                         // One that can't be removed now is removed with the next one.
                         removeOthersP(user, address)->runUntilDone();
                         return true;
                       });
                 }))
      ->runUntilDoneP();
}

Promise<void> ZuUserSettings::deleteDeviceTokenP(ZuUser& user) {
  return removeOthersP(Ref(&user), "")->runUntilDoneP();
}

}  // namespace talvo
