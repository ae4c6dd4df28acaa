#include "catalog/ZuCatalogList.h"

#include "accounts/ServiceAnswer.h"
#include "accounts/ZuAccountService.h"
#include "accounts/ZuCatalogUrls.h"
#include "catalog/ZuCatCatalog.h"
#include "catalog/ZuCatalogIndexDefinitions.h"
#include "catalog/ZuFilePaths.h"
#include "core/HxArguments_uuid.h"
#include "core/LkLogging.h"
#include "core/LkTableUtils.h"
#include "docstore/HxZuDocStorePath.h"
#include "docstore/overlay/OverlayDatabase.h"
#include "docstore/slots/HxDocStore.h"
#include "documents/CatalogFields.h"
#include "documents/UserFields.h"
#include "net/HxURI.h"
#include "platform/HxPlatformInfo.h"
#include "runtime/HxCapabilities.h"
#include "util/LkFileUtils.h"
#include "util/LkIdGenerator.h"
#include "util/LkJsonDecoder.h"
#include "util/LkJsonEncoder.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using ZuCatalogUrls::catalogUrl;
using Text = std::string_view;
using LkTableUtils::deepEquals;
using LkTableUtils::derefOpt;

Log& log() { return LkLogging::log("ZuCatalogList"); }

const HttpHeaders kJson{{"Content-Type", "application/json"}};

/// One of the two lists: the query that requests it, and the field of the user's document that
/// stores it.
struct Source {
  const char* query;
  Field<Table> kept;
};
constexpr Source kOwn{"", Field<Table>{"_localOnly", "catalogInfo"}};
constexpr Source kShared{"role=user", Field<Table>{"_localOnly", "sharedCatalogInfo"}};

struct State {
  explicit State(ZuUser& user) {
    calmOwn->onDataE([&user] {
      log().debug("Requesting catalog list via _calmedReloadCatalogListNowE");
      ZuCatalogList::catalogsP(user)->runUntilDone();
    });
    calmShared->onDataE([&user] { ZuCatalogList::sharedCatalogsP(user)->runUntilDone(); });
  }
  ~State() {
    for (const Event& requests : {calmOwn, calmShared, Event(own), Event(shared)})
      requests->close();  // the delayed ones first, or they would still fire
  }
  // Events that request the lists. The calm ones are delayed, to join several requests.
  SourceEvent own = LkReactive::sourceE();
  SourceEvent shared = LkReactive::sourceE();
  Event calmOwn = own->calmE(0.5);
  Event calmShared = shared->calmE(0.5);
  Variable<bool> mustUpgrade{false};
  Variable<bool> isServiceAvailable{true};
  HxTimer::Alarm watch;
  bool isWatching = false;
};

/// Returns the list in a stored value, without the store's own field. Absent if it isn't a list.
Value listIn(const Value& kept) {
  if (!kept.isTable()) return {};
  return Table::list(kept.table().items());
}

Behavior<std::optional<Table>> keptB(ZuUser& user, const Source& source) {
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
    auto text = [&](const char* field) { return catalog[field].textOrEmpty(); };
    return std::pair(LkStringUtils::lower(text("name")), text("url"));
  };
  return key(a) < key(b);
}

/// Returns a document's content without the fields that the store adds.
Table contentOf(const Value& document) {
  Table content = document.tableOrEmpty().copy();
  for (const char* key : {"_changeCounter", "_docId", "_docType", "_zuMetadataUploadStatus"})
    content.set(key, {});
  return content;
}

/// Opens a catalog's documents for a moment, even if the catalog itself isn't open.
struct BrieflyOpened : DocumentStore::Opened {
  explicit BrieflyOpened(const std::string& catalogId) : Opened(DocumentStore::open(catalogId)) {}
  BrieflyOpened(const BrieflyOpened&) = delete;
  ~BrieflyOpened() { close(); }
};

/// Stores the service's data about a catalog in the catalog's own document. The overlay store's
/// sync brings newer data, which isn't replaced. With the slot store, no sync brings this document.
Promise<void> storeInCatalogP(ZuUser& user, std::string id, Table catalog) {
  const BrieflyOpened documents(id);
  const auto [known, overlay] = co_await documents.store->docValueOnceP(Document::kCatalog, id);
  const Table present = known.tableOrEmpty();
  if (!documents.slots && present["name"].isText()) co_return;
  if (documents.slots) {
    const Outcome users = co_await settled(ZuCatalogList::catalogUsersP(user, id));
    catalog = catalog.copy();
    catalog.set("catalogUsers", users.isData() ? users[0] : present["catalogUsers"]);
  }
  co_await documents.store->setServerValueP(Document::kCatalog, id, catalog);
}

/// Stores the service's data about a catalog: in the user's documents, and in the catalog's own
/// document if that has nothing newer.
Promise<void> storeCatalogP(ZuUser& user, std::string id, Table catalog) {
  const auto [known, overlay] = co_await user.documents().docValueOnceP(Document::kCatalog, id);
  const bool isKnown = deepEquals(contentOf(known), catalog);
  // With the slot store, the catalog's list of users comes only from here, and may have changed.
  if (isKnown && !HxCapabilities::getCapability("ZuDocStore.disable")) co_return;
  (void)co_await settled(storeInCatalogP(user, id, catalog));
  if (!isKnown) co_await user.documents().setServerValueP(Document::kCatalog, id, catalog);
}

/// Stores a list in the user's document, unless it is there already.
Promise<void> storeListP(ZuUser& user, Field<Table> field, Table list) {
  const auto [document, state] =
      co_await user.documents().docValueOnceP(UserFields::kType, user.id());
  const auto before = field.in(document.tableOrEmpty());
  if (before && deepEquals(listIn(*before), list)) co_return;
  list = list.copy();
  list.set("_replace", true);
  Table overlay;
  field.set(overlay, list);
  user.documents().editP(UserFields::kType, user.id(), overlay);
}

/// Resolves with whether a catalog has the id of somebody who uses this device. It would be stored
/// over that user's documents. Only an attacker creates such a catalog.
Promise<bool> isIdOfUserP(ZuUser& user, std::string catalogId) {
  if (catalogId == user.id()) co_return true;
  if (!LkFileUtils::exists(HxZuDocStorePath::folderOf(Uuid(catalogId)))) co_return false;
  const auto [known, edits] =
      co_await user.documents().docValueOnceP(Document::kCatalog, catalogId);
  if (Document::changeCounter.in(known.tableOrEmpty())) co_return false;
  const BrieflyOpened documents(catalogId);
  const auto [profile, changes] =
      co_await documents.store->docValueOnceP(UserFields::kType, catalogId);
  // The slot store returns the document with this id whatever its type.
  const Table found = profile.tableOrEmpty();
  co_return Document::changeCounter.in(found) && Document::typeOf(found) == UserFields::kType;
}

Promise<Table> fetchP(ZuUser& user, const Source* source, std::string subtype) {
  std::string query = source->query;
  if (!subtype.empty())
    query += (query.empty() ? "" : "&") + std::string("subtype=") + HxURI::escape(subtype);
  const ServiceAnswer answer = co_await settled(
      user.getP(ZuCatalogUrls::catalogsUrl() + (query.empty() ? "" : "?" + query)));
  if (answer.isData() || answer.httpStatus == 503)
    user.state<State>().isServiceAvailable.set(answer.isData());
  if (source == &kOwn) ZuCatalogList::checkForForcedUpgrade(user, answer);
  if (!answer.isData()) co_return answer;

  const Value decoded = LkJsonDecoder::decodeWebSafeJson(answer.body(), /*quiet=*/true);
  log().debug("The service's list of catalogs: %s", decoded);
  if (!decoded.isTable() || decoded.table().empty()) co_return Outcome("error", Value());
  if (user.hasBeenOrWillBeClosed()) co_return Outcome::error("user info cache closed");

  std::vector<Value> entries;
  Table known;  // pairs of id and catalog
  if (const Value& catalogs = decoded.table()["catalogs"]; catalogs.isTable())
    for (const Value& catalog : catalogs.table().items()) {
      auto id = catalog.isTable() ? idIn(catalog.table()) : std::nullopt;
      if (!id || co_await isIdOfUserP(user, *id)) continue;
      entries.push_back(entryOf(*id, catalog.table(), decoded.table()["base"]));
      known.append(Table::list({*id, catalog}));
    }
  std::ranges::stable_sort(entries, isBefore);
  const Table list = Table::list(Args(entries.data(), entries.size()));

  LkPromises::allP(
      [user = Ref(&user)](Table pair) {
        return storeCatalogP(*user, std::string(pair[1].text()), pair[2].table());
      },
      known)
      ->runUntilDone();
  if (subtype.empty()) co_await storeListP(user, source->kept, list);
  co_return list;
}

/// Writes the owner into the catalog's document, so that it is known before the first sync.
Promise<void> nameOwnerP(ZuUser& user, std::string catalogId) {
  const BrieflyOpened documents(catalogId);
  Table overlay;
  CatalogFields::owner.set(overlay, CatalogFields::kAccount + user.id());
  co_await documents.store->editP(Document::kCatalog, catalogId, overlay);
}

Promise<std::string, bool> createP(ZuUser& user, std::string id, Table catalog, Table invited) {
  const ServiceAnswer answer = co_await settled(user.putP(
      catalogUrl(id), LkJsonEncoder::encodeZuUploadJson(catalog), {.requestHeaders = kJson}));
  if (!answer.isData()) {
    if (!HxHttpClient::responseContentTypeIsJson(answer.info())) co_return answer;
    const std::string reason = answer.serviceError().description;
    co_return Outcome::error(reason.empty() ? "unknown error" : reason);
  }
  if (answer.httpStatus != 201 || answer.header("Location").isAbsent())
    co_return Outcome("error", Value(false));
  ZuCatalogList::requestCatalogReload(user);
  user.refreshP();  // the first catalog changes the user's profile
  (void)co_await settled(nameOwnerP(user, id));
  if (invited.empty()) co_return {id, true};
  const Outcome invitation = co_await settled(ZuCatalogList::postP(user, id, {{"users", invited}}));
  co_return {id, invitation.isData()};
}

/// Resolves with whether another user who has signed in on this device has had the catalog in a
/// list, and hasn't left or deleted it here.
Promise<bool> isKnownToOthersP(std::string userId, std::string catalogId) {
  for (const std::string& id : HxZuDocStorePath::storedIds()) {
    if (id == userId || id == catalogId) continue;
    const BrieflyOpened other(id);  // a user, or another catalog, which never has this document
    const auto [known, edits] = co_await other.store->docValueOnceP(Document::kCatalog, catalogId);
    if (derefOpt(known, "id").isText()) co_return true;
  }
  co_return false;
}

// Finds a photo of another user whose original the service doesn't have. Copies of photos don't
// count, since any user may have made them.
constexpr const char* kPhotosOfOthers = R"(
    SELECT 1 FROM cacheReferences JOIN coreInfo USING( docId )
    WHERE renditionName == 'original' AND hasUploaded == 0 AND copyTimestamp IS NULL
      AND importedBy NOT IN ( '', ?1 )
    LIMIT 1)";

/// Resolves with whether another user of this device may still need the catalog here; see
/// `deleteLocalUnlessNeededP`.
Promise<bool> isNeededByOthersP(std::string userId, std::string catalogId,
                                ZuCatalogList::Ending ending) {
  if (ZuFilePaths::hasShotsOfOthers(catalogId, userId)) co_return true;
  const BrieflyOpened documents(catalogId);
  // After documents were lost, nobody knows whose originals are in the catalog's folder.
  const Value isUnclear = co_await documents.store->localStateP(OverlayDatabase::kUnknownOriginals);
  if ((ending == ZuCatalogList::Ending::left || isUnclear.isTrue()) &&
      co_await isKnownToOthersP(userId, catalogId))
    co_return true;
  const Ref<HxIndexStore> index = ZuCatalogIndexDefinitions::indexOver(documents);
  const Outcome photos = co_await settled(index->queryP(kPhotosOfOthers, {userId}));
  index->close();
  co_return !photos.isData() || !Parameter<Rows>::read(photos[0]).empty();
}

Promise<void> deleteP(ZuUser& user, std::string id) {
  // Opens the catalog before the request: if the user signs out meanwhile, it can't be opened any
  // more.
  const Ref<Catalog> catalog = Catalog::openDirectly(id, Ref(&user));
  const HttpOptions options{.requestMethod = "DELETE"};
  ServiceAnswer answer = co_await settled(user.getP(catalogUrl(id), options));
  bool isDeleted = answer.httpStatus == 204;
  if (!isDeleted && !answer.isSurelyNotStored()) {  // the service may have deleted it
    answer = co_await settled(user.getP(catalogUrl(id), options));
    isDeleted = answer.isDeleted();
  }
  if (isDeleted)
    co_await ZuCatalogList::deleteLocalUnlessNeededP(*catalog, ZuCatalogList::Ending::deleted);
  catalog->close();
  if (!isDeleted) co_await Outcome::error(answer.reason());
  ZuCatalogList::requestCatalogReload(user);
}

Promise<void> acceptInviteP(ZuUser& user, std::string id) {
  const ServiceAnswer answer =
      co_await ZuCatalogList::postP(user, id, {{"sharing", Table{{"state", "accepted"}}}});
  if (answer.httpStatus != 204) co_await Outcome("error", Values{answer.body(), answer.info()});
  ZuCatalogList::requestSharedCatalogReload(user);
  ZuCatalogList::requestCatalogReload(user);
}

}  // namespace

Behavior<std::optional<Table>> ZuCatalogList::catalogsB(ZuUser& user) {
  requestCatalogReload(user);
  return keptB(user, kOwn);
}
Behavior<std::optional<Table>> ZuCatalogList::catalogsSharedWithUserB(ZuUser& user) {
  requestSharedCatalogReload(user);
  return keptB(user, kShared);
}
Behavior<std::optional<Table>> ZuCatalogList::currentUserCatalogsB() {
  return ZuAccountService::ofCurrentUserB<std::optional<Table>>({}, catalogsB);
}
void ZuCatalogList::requestCatalogReload(ZuUser& user) { user.state<State>().own->post(); }
void ZuCatalogList::requestSharedCatalogReload(ZuUser& user) { user.state<State>().shared->post(); }

Promise<Table> ZuCatalogList::catalogsP(ZuUser& user, std::string_view subtype) {
  return fetchP(user, &kOwn, std::string(subtype));
}
Promise<Table> ZuCatalogList::sharedCatalogsP(ZuUser& user, std::string_view subtype) {
  return fetchP(user, &kShared, std::string(subtype));
}
Behavior<bool> ZuCatalogList::forceUpgradeB(ZuUser& user) {
  return user.state<State>().mustUpgrade->relayB();
}
void ZuCatalogList::checkForForcedUpgrade(ZuUser& user, const ServiceAnswer& answer) {
  if (answer.isData()) {
    user.state<State>().mustUpgrade.set(false);
  } else if (answer.serviceError().code == ServiceError::kForceUpdate) {
    user.state<State>().mustUpgrade.set(true);
  }
}
Behavior<bool> ZuCatalogList::isServiceAvailableB(ZuUser& user) {
  if (!HxPlatformInfo::current().isMaelstra)
    throw Error("Only the Maelstra platform has isServiceAvailableB");
  return user.state<State>().isServiceAvailable->relayB();
}

void ZuCatalogList::startWatchingForCatalogUpdates(ZuUser& user, double delay, bool restart) {
  log().info("Watching the catalogs of %s, in %s seconds, from :thread: :traceback:", user.id(),
             delay);
  State& state = user.state<State>();
  if (state.isWatching && !restart) return;
  state.isWatching = true;
  state.watch = HxTimer::alarmAfter(delay, [&user, &state] {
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
  return createP(user, id, body, invited);
}

Running<void> ZuCatalogList::deleteCatalogP(ZuUser& user, std::string_view catalogId) {
  return deleteP(user, std::string(Uuid(catalogId)));
}
Running<void> ZuCatalogList::deleteLocalCatalogAndAssetsP(ZuUser& user, std::string catalogId) {
  const Ref<Catalog> catalog = Catalog::openDirectly(catalogId, Ref(&user));
  const Outcome outcome = co_await settled(ZuCatCatalog::deleteLocalCatalogAndAssetsP(*catalog));
  catalog->close();
  co_await outcome;
}
Promise<void> ZuCatalogList::deleteLocalUnlessNeededP(Catalog& catalog, Ending ending) {
  const std::string user = catalog.zuUserId(), id = catalog.getCatalogId();
  const Outcome isNeeded = co_await settled(isNeededByOthersP(user, id, ending));
  // Here, nobody else can sign in between the decision and the deletion.
  const bool isOthersTurn = ZuAccountService::getCurrentUserId().value_or(user) != user;
  if (isNeeded[0] == false && !isOthersTurn) {
    ZuCatCatalog::deleteLocalCatalogAndAssetsP(catalog);
  } else {
    log().info("Catalog %s stays on this device for other users: %s", id, isNeeded.toText());
    forgetCatalogP(user, id);
  }
}
Running<void> ZuCatalogList::forgetCatalogP(std::string userId, std::string catalogId) {
  const BrieflyOpened user(userId);
  co_await user.store->setServerValueP(Document::kCatalog, catalogId, {});
}
Running<void> ZuCatalogList::acceptCatalogInviteP(ZuUser& user, std::string_view catalogId) {
  return acceptInviteP(user, std::string(Uuid(catalogId)));
}

HttpResult ZuCatalogList::postP(ZuUser& user, std::string_view catalogId, const Table& change) {
  return user.putP(catalogUrl(catalogId), LkJsonEncoder::encodeZuUploadJson(change),
                   {.requestMethod = "POST", .requestHeaders = kJson});
}
Promise<Table> ZuCatalogList::catalogUsersP(ZuUser& user, std::string_view catalogId) {
  return user.getP(catalogUrl(Uuid(catalogId)) + "/users")->mapDataP([](Ref<DataBlob> body) {
    return LkJsonDecoder::decodeWebSafeJson_stripNull(Value(body)).table();
  });
}

Promise<bool, std::string> ZuCatalogList::canAccessP(ZuUser& user, std::string_view catalogId) {
  return Promise<bool, std::string>(
      user.getP(catalogUrl(Uuid(catalogId)))->mapP([](const ServiceAnswer& answer) -> Outcome {
        if (answer.isData()) return Outcome::data(true, "");
        if (!answer.isError()) return answer;
        if (answer.isMissing()) return Outcome::data(false, "doesNotExist");
        if (answer.httpStatus == 403) {
          const ServiceError error = answer.serviceError();
          if (const char* reason = ZuCatCatalog::denialBy(error.code))
            return Outcome::data(false, reason);
          if (!error.record.empty()) return Outcome::data(true, "");
          return answer;
        }
        return Outcome::error("userMethods:canAccessP has failed with " + answer.reason());
      }));
}

}  // namespace talvo
