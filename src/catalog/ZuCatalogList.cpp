#include "catalog/ZuCatalogList.h"

#include "accounts/ServiceAnswer.h"
#include "accounts/ZuAccountService.h"
#include "accounts/ZuCatalogUrls.h"
#include "catalog/ZuCatCatalog.h"
#include "core/HxArguments_uuid.h"
#include "core/LkLogging.h"
#include "core/LkTableUtils.h"
#include "docstore/slots/HxDocStore.h"
#include "documents/UserFields.h"
#include "net/HxURI.h"
#include "platform/HxPlatformInfo.h"
#include "reactive/LkReactiveTimer.h"
#include "reactive/SharedBehavior.h"
#include "util/LkIdGenerator.h"
#include "util/LkJsonDecoder.h"
#include "util/LkJsonEncoder.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using Text = std::string_view;
using LkTableUtils::deepEquals;

const HttpHeaders kJson{{"Content-Type", "application/json"}};

/// One of the two lists: where it is fetched, and where it is kept.
struct Source {
  const char* query;
  Field<Table> kept;
};
constexpr Source kOwn{"", Field<Table>{"_localOnly", "catalogInfo"}};
constexpr Source kShared{"role=user", Field<Table>{"_localOnly", "sharedCatalogInfo"}};

struct State {
  explicit State(ZuUser& user) {
    own->calmE(0.5)->onDataE([&user] {
      LkLogging::log("ZuCatalogList")
          .debug("Requesting catalog list via _calmedReloadCatalogListNowE");
      ZuCatalogList::catalogsP(user)->runUntilDone();
    });
    shared->calmE(0.5)->onDataE([&user] { ZuCatalogList::sharedCatalogsP(user)->runUntilDone(); });
  }
  ~State() {
    own->close();
    shared->close();
  }
  // Requests for the lists.
  SourceEvent own = LkReactive::sourceE();
  SourceEvent shared = LkReactive::sourceE();
  Variable<bool> mustUpgrade{false};
  Variable<bool> isServiceAvailable{true};
  HxTimer::Alarm watch;
  bool isWatching = false;
};

std::string urlOf(Text catalogId) {
  return ZuCatalogUrls::catalogsUrl() + "/" + std::string(catalogId);
}

/// Absent for what is no list, and without the mark that the store keeps.
Value listIn(const Value& kept) {
  if (!kept.isTable()) return {};
  return Table::list(kept.table().items());
}

Behavior<Value> keptB(ZuUser& user, const Source& source) {
  return user.documents()
      .fieldValueB(UserFields::kType, user.id(), source.kept.path())
      ->mapB(&listIn);
}

std::optional<std::string> idIn(const Table& catalog) {
  const Value& urn = catalog["id"];
  if (!urn.isText()) return std::nullopt;
  Text text = urn.text();
  Text id = text.substr(text.rfind(':') + 1);
  return HxArguments_uuid::isUuid(id) ? std::optional(std::string(id)) : std::nullopt;
}

Table entryOf(const std::string& id, const Table& catalog, const Value& base) {
  using LkTableUtils::derefOpt;
  const Value href = derefOpt(catalog, "links", "self", "href");
  const Value& created = catalog["created"];
  return {{"id", id},
          {"name", catalog["name"]},
          {"url", href.isText() ? Value(base.toText() + href.toText()) : Value()},
          {"created", created.isText() ? Value(created.text().substr(0, 10)) : Value()},
          {"sharedWith", catalog["user_count"]},
          {"ownerId", derefOpt(catalog, "owner", "_id")},
          {"acceptedInvite", derefOpt(catalog, "sharing", "state") == "accepted"},
          {"subtype", catalog["subtype"]},
          {"payload", catalog["payload"]}};
}

bool isBefore(const Value& a, const Value& b) {
  auto key = [](const Value& entry) {
    const Table& catalog = entry.table();
    auto text = [&](const char* field) {
      return catalog[field].isText() ? std::string(catalog[field].text()) : "";
    };
    return std::pair(LkStringUtils::lower(text("name")), text("url"));
  };
  return key(a) < key(b);
}

/// What a document holds beside what the store adds.
Table contentOf(const Value& document) {
  Table content = document.isTable() ? document.table().copy() : Table();
  for (const char* key : {"_changeCounter", "_docId", "_docType", "_zuMetadataUploadStatus"})
    content.set(key, {});
  return content;
}

/// Keeps what the service says of a catalog: with the user, and in the catalog itself as long as
/// that has never synced.
AnyPromise keepP(const Ref<ZuUser>& user, const std::string& id, const Table& catalog) {
  return user->documents()
      .docValueOnceP(Document::kCatalog, id)
      ->mapDataP([=](Value known) -> Resolution {
        if (deepEquals(contentOf(known), catalog)) return Outcome::data(true);
        DocumentStore::Opened own = DocumentStore::open(id);
        return own.store->docValueOnceP(Document::kCatalog, id)
            ->mapDataP([=](Value document) -> Resolution {
              static constexpr Field<Text> kOwner{"owner", "id"};
              const Table content = contentOf(document);
              if (kOwner.in(content)) return Outcome::data(true);
              return own.store->setServerValueP(Document::kCatalog, id, catalog);
            })
            ->mapP([=](const Outcome&) {
              own.store->close();
              if (own.slots) own.slots->close();
              return user->documents().setServerValueP(Document::kCatalog, id, catalog);
            });
      });
}

Promise<Table> takeList(ZuUser& user, const Source& source, bool isWhole, const Value& body) {
  const Value decoded = LkJsonDecoder::decodeWebSafeJson(body, /*quiet=*/true);
  if (!decoded.isTable() || decoded.table().empty()) return Outcome("error", Value());
  if (user.hasBeenOrWillBeClosed()) return Outcome::error("user info cache closed");
  const Value& catalogs = decoded.table()["catalogs"];

  std::vector<Value> entries;
  Table known;  // lists of id and catalog
  if (catalogs.isTable())
    for (const Value& catalog : catalogs.table().items()) {
      auto id = catalog.isTable() ? idIn(catalog.table()) : std::nullopt;
      if (!id) continue;
      entries.push_back(entryOf(*id, catalog.table(), decoded.table()["base"]));
      known.append(Table::list({*id, catalog}));
    }
  std::ranges::stable_sort(entries, isBefore);
  const Table list = Table::list(Args(entries.data(), entries.size()));

  LkPromises::allP(
      [user = Ref(&user)](Table pair) {
        return keepP(user, std::string(pair[1].text()), pair[2].table());
      },
      known)
      ->runUntilDone();
  if (!isWhole) return Outcome::data(list);
  return user.documents()
      .docValueOnceP(UserFields::kType, user.id())
      ->mapDataP([=, user = Ref(&user)](Value document) {
        const Table stored = document.isTable() ? document.table() : Table();
        auto before = source.kept.in(stored);
        if (before && deepEquals(listIn(*before), list)) return list;
        Table marked = list.copy();
        marked.set("_replace", true);
        Table overlay;
        source.kept.set(overlay, marked);
        user->documents().applyOverlayToDocumentP(
            {{"docType", UserFields::kType}, {"docId", user->id()}, {"overlay", overlay}});
        return list;
      });
}

Promise<Table> fetchP(ZuUser& user, const Source& source, Text subtype) {
  std::string query = source.query;
  if (!subtype.empty())
    query += (query.empty() ? "" : "&") + std::string("subtype=") + HxURI::escape(subtype);
  return Promise<Table>(
      user.getP(ZuCatalogUrls::catalogsUrl() + (query.empty() ? "" : "?" + query))
          ->observeP([user = Weak(&user), isOwn = &source == &kOwn](const ServiceAnswer& answer) {
            Ref<ZuUser> open = user.lock();
            if (!open) return;
            const bool isData = answer.isData();
            if (isData || answer.httpStatus == 503)
              open->state<State>().isServiceAvailable.set(isData);
            if (!isOwn) return;
            // The service says so of the list of the user's own catalogs.
            if (isData) {
              open->state<State>().mustUpgrade.set(false);
            } else if (answer.serviceError().code == ServiceError::kForceUpdate) {
              open->state<State>().mustUpgrade.set(true);
            }
          })
          ->mapDataP([&source, user = Ref(&user), isWhole = subtype.empty()](Value body) {
            return takeList(*user, source, isWhole, body);
          }));
}

/// Every user of the catalog sees its owner, also before the first sync.
AnyPromise nameOwnerP(const Ref<ZuUser>& user, const std::string& catalogId) {
  auto opened = DocumentStore::open(catalogId);
  const Table owner{{"id", "urn:spindara:account:" + user->id()}};
  return opened.store
      ->applyOverlayToDocumentP({{"docType", Document::kCatalog},
                                 {"docId", catalogId},
                                 {"overlay", Table{{"owner", owner}}}})
      ->mapP([opened](const Outcome&) {
        opened.store->close();
        if (opened.slots) opened.slots->close();
        return Outcome::data(true);
      });
}

}  // namespace

Behavior<Value> ZuCatalogList::catalogsB(ZuUser& user) {
  requestCatalogReload(user);
  return keptB(user, kOwn);
}
Behavior<Value> ZuCatalogList::catalogsSharedWithUserB(ZuUser& user) {
  requestSharedCatalogReload(user);
  return keptB(user, kShared);
}
Behavior<Value> ZuCatalogList::currentUserCatalogsB() {
  return ZuAccountService::ofCurrentUserB<Value>({}, catalogsB);
}
void ZuCatalogList::requestCatalogReload(ZuUser& user) { user.state<State>().own->post(); }
void ZuCatalogList::requestSharedCatalogReload(ZuUser& user) { user.state<State>().shared->post(); }

Promise<Table> ZuCatalogList::catalogsP(ZuUser& user, std::string_view subtype) {
  return fetchP(user, kOwn, subtype);
}
Promise<Table> ZuCatalogList::sharedCatalogsP(ZuUser& user, std::string_view subtype) {
  return fetchP(user, kShared, subtype);
}
Behavior<bool> ZuCatalogList::forceUpgradeB(ZuUser& user) {
  return user.state<State>().mustUpgrade->relayB();
}
Behavior<bool> ZuCatalogList::isServiceAvailableB(ZuUser& user) {
  if (!HxPlatformInfo::current().isMaelstra)
    throw Error("Only the Maelstra platform has isServiceAvailableB");
  return user.state<State>().isServiceAvailable->relayB();
}

void ZuCatalogList::startWatchingForCatalogUpdates(ZuUser& user, double delay, bool restart) {
  State& state = user.state<State>();
  if (state.isWatching && !restart) return;
  state.isWatching = true;
  state.watch = HxTimer::Alarm(HxTimer::dueTick(delay), [&user, &state](HxTimer::End end) {
    if (end == HxTimer::End::canceled) return;
    state.isWatching = false;
    if (ZuAccountService::getCurrentUserId() == user.id()) {
      requestSharedCatalogReload(user);
      requestCatalogReload(user);
    }
    user.refreshP();
    startWatchingForCatalogUpdates(user);
  });
}

void ZuCatalogList::stopWatchingForCatalogUpdates(ZuUser& user) {
  user.state<State>().watch.cancel();
  user.state<State>().isWatching = false;
}

Running<std::string, bool> ZuCatalogList::createCatalogP(ZuUser& user, const NewCatalog& catalog) {
  if (catalog.name.empty())
    throw Error("ZuCatalogList.createCatalog: name must be a non-empty string");
  const std::string id(Uuid(catalog.id.value_or(LkIdGenerator::uuidInLowercaseHex())).text());
  const Table body{
      {"name", catalog.name}, {"subtype", catalog.subtype}, {"payload", catalog.payload}};
  Table invited;
  for (const std::string& email : catalog.invited) invited.append("+mailto:" + email);

  auto invite = [=, user = Ref(&user)]() -> Promise<bool> {
    if (invited.empty()) return Outcome::data(true);
    return user
        ->putP(urlOf(id), LkJsonEncoder::encodeZuUploadJson(Table{{"users", invited}}),
               {.requestMethod = "POST", .requestHeaders = kJson})
        ->mapP([](const Outcome& outcome) { return outcome.isData(); });
  };
  return Promise<std::string, bool>(
             user.putP(urlOf(id), LkJsonEncoder::encodeZuUploadJson(body),
                       {.requestHeaders = kJson})
                 ->mapP([=, user = Ref(&user)](const ServiceAnswer& answer) -> Resolution {
                   if (!answer.isData()) {
                     if (!HxHttpClient::responseContentTypeIsJson(answer.info())) return answer;
                     const std::string reason = answer.serviceError().description;
                     return Outcome::error(reason.empty() ? "unknown error" : reason);
                   }
                   if (answer.httpStatus != 201 || answer.header("Location").isAbsent())
                     return Outcome("error", Value(false));
                   requestCatalogReload(*user);
                   user->refreshP();  // the first catalog changes the account
                   return nameOwnerP(user, id)->mapP([=](const Outcome&) {
                     return invite()->mapDataP(
                         [id](bool wereInvited) { return Outcome::data(id, wereInvited); });
                   });
                 }))
      ->runUntilDoneP();
}

Promise<void> ZuCatalogList::deleteCatalogP(ZuUser& user, std::string_view catalogId) {
  const std::string id(Uuid(catalogId).text());
  return Promise<void>(user.getP(urlOf(id), {.requestMethod = "DELETE"})
                           ->mapP([id,
                                   user = Ref(&user)](const ServiceAnswer& answer) -> Resolution {
                             if (!answer.isData() || answer.httpStatus != 204)
                               return Outcome::error(answer.reason());
                             requestCatalogReload(*user);
                             auto catalog = Catalog::openDirectly(id, user);
                             ZuCatCatalog::deleteLocalCatalogAndAssetsP(*catalog)
                                 ->observeP([catalog](const Outcome&) { catalog->close(); })
                                 ->runUntilDone();
                             return Outcome::data(true);
                           }))
      ->runUntilDoneP();
}

Promise<void> ZuCatalogList::acceptCatalogInviteP(ZuUser& user, std::string_view catalogId) {
  return Promise<void>(user.putP(urlOf(Uuid(catalogId)),
                                 LkJsonEncoder::encodeZuUploadJson(
                                     Table{{"sharing", Table{{"state", "accepted"}}}}),
                                 {.requestMethod = "POST", .requestHeaders = kJson})
                           ->mapDataP([user = Ref(&user)](Ref<DataBlob> body, Table info) {
                             if (ServiceAnswer({body, info}).httpStatus != 204)
                               return Outcome("error", Values{body, info});
                             requestSharedCatalogReload(*user);
                             requestCatalogReload(*user);
                             return Outcome::data(true);
                           }))
      ->runUntilDoneP();
}

Promise<Table> ZuCatalogList::catalogUsersP(ZuUser& user, std::string_view catalogId) {
  return user.getP(urlOf(Uuid(catalogId)) + "/users")->mapDataP([](Ref<DataBlob> body) {
    return LkJsonDecoder::decodeWebSafeJson_stripNull(Value(body)).table();
  });
}

Promise<bool, std::string> ZuCatalogList::canAccessP(ZuUser& user, std::string_view catalogId) {
  return Promise<bool, std::string>(
      user.getP(urlOf(Uuid(catalogId)))->mapP([](const ServiceAnswer& answer) -> Outcome {
        if (answer.isData()) return Outcome::data(true, "");
        if (!answer.isError()) return answer;
        if (answer.isMissing()) return Outcome::data(false, "doesNotExist");
        if (answer.httpStatus == 403) {
          const ServiceError error = answer.serviceError();
          if (error.code == ServiceError::kForceUpdate) return Outcome::data(false, "forceUpdate");
          if (error.code == ServiceError::kNoAccess) return Outcome::data(false, "noAccess");
          if (error.code) return Outcome::data(true, "");
          return answer;
        }
        return Outcome::error("userMethods:canAccessP has failed with " + answer.reason());
      }));
}

}  // namespace talvo
