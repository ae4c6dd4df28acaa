#include "transfers/HxZuDownloadTask.h"

#include "accounts/ServiceAnswer.h"
#include "accounts/ZuCatalogUrls.h"
#include "core/HxArguments_uuid.h"
#include "core/HxTimer.h"
#include "core/LkTableUtils.h"
#include "docstore/SpecialKeys.h"
#include "documents/AssetFields.h"
#include "net/HxURI.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"
#include "transfers/AppFolders.h"
#include "transfers/UpdatesFeed.h"
#include "transfers/ZuCatalogUploadStatus.h"
#include "util/LkDate.h"
#include "util/LkFileUtils.h"
#include "util/LkIdGenerator.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using HxZuDownloadTask::Context;
using HxZuDownloadTask::kIsInitialSync;
using LkTableUtils::derefOpt;
using ZuCatalogUrls::checkForRelativeUrlAndAppendBase;

// How many seconds a catalog and a page that was fetched in advance are used.
constexpr double kRootLifetime = 5;
constexpr double kNextPageLifetime = 5;

// The names under which the catalog's store keeps its position in the feed.
constexpr const char* kTimestamp = "zuCentralTimestamp";
constexpr const char* kNextLink = "zuNextUpdatesLink";

/// A request for the next page of a feed, which runs while the sync does other things.
class Fetch final : public Closeable {
 public:
  Fetch(const Ref<ZuUser>& user, std::string url)
      : user(user), url(std::move(url)), page(user->getP(this->url, {.compositeErrorData = true})) {
    page->runAttachedTo(this);
  }
  std::string_view className() const noexcept override { return "Fetch"; }
  /// Returns whether this request is for the given URL and user, and not so old that the page may
  /// have changed since.
  bool isFor(std::string_view address, const ZuUser& reader) const {
    return url == address && user.get() == &reader && HxTimer::now() - begun < kNextPageLifetime;
  }

  const Ref<ZuUser> user;
  const std::string url;
  const HttpResult page;
  const double begun = HxTimer::now();
};

/// The state that all passes on a thread share.
struct Downloads final : ModuleState {
  Downloads() {
    HxDiagnosticLog::addLogSectionFunc([this] {
      Table types;
      for (const auto& [type, count] : receivedByType) types.set(type, count);
      return LogSection{.name = "Download Status",
                        .id = "HxZuDownloadTask",
                        .weight = 650,
                        .body = Table{{"receivedDocumentsByType", types},
                                      {"syncHistory", UpdatesFeed::history()}},
                        .outputForAutomation = true};
    });
  }
  static Downloads& current() { return Universe::current().state<Downloads>(); }
  void releaseObjects() override {
    roots.clear();
    prefetched = nullptr;
  }

  std::map<std::string, Promise<Table>> roots;  // by catalog URL, for some seconds
  Ref<Fetch> prefetched;
  std::map<std::string, int, std::less<>> receivedByType;
  Log& log = LkLogging::log("HxZuDownloadTask");
};

/// Returns the service's value of a document, without notes that only a device may make. Those of
/// another member would be taken for this device's own, and name its files.
Table withoutNotes(const Table& entry) {
  Table value = entry.copy();
  for (auto [key, field] : entry) {
    if (!isNote(key)) continue;
    const bool isKnown =
        key == "_brasswickId" || (key == "_zuCentralRevisionId" && HxArguments_uuid::isUuid(field));
    if (!isKnown) value.set(key, {});
  }
  return value;
}

/// Converts an entry from the service to the form that `setServerValuesP` takes.
Table documentOf(std::string_view type, const Table& entry) {
  Table value = withoutNotes(entry);
  value.set("base", {});
  if (type == Document::kAsset) {
    Table metadata = std::exchange(value, withoutNotes(entry["payload"].tableOrEmpty()));
    for (const char* key : {"payload", "id"}) metadata.set(key, {});
    value.set("_serverProvidedMetadata", metadata);
  }
  return {{"docType", type}, {"docId", entry["_id"]}, {"value", value}};
}

/// Returns the time in a URL that asks for updates since then, such as "2026-12-31T17:20:30Z".
std::string sinceIn(const std::string& url) {
  constexpr std::string_view kBegin = "updated_since=";
  const std::string plain = HxURI::unescape(url);
  size_t begin = plain.find(kBegin);
  if (begin == plain.npos) return {};
  begin += kBegin.size();
  return plain.substr(begin, plain.find('&', begin) - begin);
}

/// Stores the documents that the service sends of one catalog.
class Receiver final : public Object {
 public:
  explicit Receiver(const Context& context)
      : store_(context.docStore), index_(context.indexStore) {}
  std::string_view className() const noexcept override { return "Receiver"; }

  /// Stores the entries in their order. Entries between two deletions are written together.
  Promise<void> receiveP(Table entries, std::string defaultType, Value accepted = {}) {
    Table documents;
    for (const Value& value : entries.items()) {
      const Table entry = value.tableOrEmpty();
      const std::string type(entry["type"].isText() ? entry["type"].text() : defaultType);
      if (type.empty()) continue;
      ++Downloads::current().receivedByType[type];
      if (!HxArguments_uuid::isUuid(entry["_id"])) continue;
      if (!entry["deleted"].isTrue()) {
        Table document = documentOf(type, entry);
        document.set("accepted", accepted);
        documents.append(document);
        continue;
      }
      co_await storeP(std::exchange(documents, Table()));
      co_await deleteP(type, std::string(entry["_id"].text()), entry["updated"].toText());
    }
    co_await storeP(documents);
  }

 private:
  /// Whether the user has imported the photo again on this device since it was deleted elsewhere.
  /// `deletedAt` is when the service was told, which may be later than the deletion, and clocks
  /// differ. So this is also true for an import up to a minute earlier: in doubt, a photo stays.
  static bool wasImportedAgain(const Table& photo, std::string_view deletedAt) {
    constexpr double kMinute = 60;
    const auto importedAt = AssetFields::importedAgain.in(photo);
    return importedAt && LkDate::differenceInSeconds(*importedAt, deletedAt).value_or(0) < kMinute;
  }

  /// Keeps the original of a photo that was deleted elsewhere before the user imported it again
  /// here: it becomes a new photo. Without this, it could be lost, since users may delete their own
  /// copy after an import. Returns the deleted photo, which no longer has the original.
  Promise<Table> keepAsNewP(Table photo) {
    using namespace AssetFields;
    const std::string path = ZuCatalogUploadStatus::checkAndCorrectLocalPath(
        std::string(originalFilePath.in(photo).value_or("")));
    if (Document::isDeleted(photo) || !LkFileUtils::exists(path)) co_return photo;
    // As long as only this device has the original, it mustn't be among the caches.
    co_await AppFolders::moveUnlessLockedP(
        *index_, path, "spindaraCaches", "spindaraDocuments",
        [store = store_, photo, path](const std::string& newPath) {
          Table content = ZuCatalogUploadStatus::contentForNewAsset(photo);
          originalFilePath.set(content, newPath);
          original.size.set(content, fileSize.in(photo).value_or(0));
          original.isInCacheFolder.set(
              content, newPath == path && original.isInCacheFolder.in(photo) == true);
          Table withoutOriginal;
          originalFilePath.remove(withoutOriginal);
          return store->applyOverlaysP(
              Table::list({Table{{"docType", Document::kAsset},
                                 {"docId", LkIdGenerator::uuidInLowercaseHex()},
                                 {"overlay", content}},
                           Table{{"docType", Document::kAsset},
                                 {"docId", Document::idOf(photo)},
                                 {"overlay", withoutOriginal}}}));
        });
    originalFilePath.remove(photo);
    co_return photo;
  }

  Promise<void> storeP(Table documents) {
    if (documents.empty()) co_return;
    const Table refused = co_await store_->setServerValuesP(documents);
    for (const Value& document : refused.items())
      Downloads::current().log.error("the store refuses document %s: %s", document.table()["docId"],
                                     document.table()["error"]);
  }

  Promise<void> deleteP(std::string type, std::string id, std::string deletedAt) {
    if (type == Document::kAsset) {
      // A document that can't be read is deleted as well.
      const Outcome asset = co_await settled(store_->docValueOnceP(type, id));
      if (asset.isData()) {
        Table photo = asset[0].table();
        if (wasImportedAgain(photo, deletedAt)) photo = co_await keepAsNewP(photo);
        ZuCatalogUploadStatus::discardFiles(photo);
      }
    }
    co_await store_->setServerValueP(type, id, {{"_deleted", true}});
    // The service doesn't report the memberships that were deleted with an asset, an album or a
    // space.
    static constexpr struct {
      std::string_view deleted;
      const char* docType;
      const char* sql;
    } kMemberships[] = {
        {"asset", "album_asset", "SELECT docId FROM album_asset WHERE assetId == ?"},
        {"asset", "space_asset", "SELECT docId FROM space_asset WHERE assetId == ?"},
        {"album", "album_asset", "SELECT docId FROM album_asset WHERE albumId == ?"},
        {"album", "space_album", "SELECT docId FROM space_album WHERE albumId == ?"},
        {"space", "space_asset", "SELECT docId FROM space_asset WHERE spaceId == ?"},
        {"space", "space_album", "SELECT docId FROM space_album WHERE spaceId == ?"},
    };
    for (const auto& memberships : kMemberships) {
      if (memberships.deleted != type) continue;
      const Rows rows = co_await index_->queryP(memberships.sql, {id});
      Table documents;
      for (auto [docId] : rows.as<std::string_view>())
        documents.append(Table{{"docType", memberships.docType},
                               {"docId", docId},
                               {"value", Table{{"_deleted", true}}}});
      co_await storeP(documents);
    }
  }

  const Ref<DocumentStore> store_;
  const Ref<HxIndexStore> index_;
};

/// A list of the service that is read once, page by page, in addition to the feed.
struct Backfill {
  const char* relation;
  const char* array;
  const char* type;
  const char* key;  // under which the store remembers the next page, or "done"
};
constexpr Backfill kBackfills[] = {
    {"/rels/albums", "albums", "album", "refreshOnce-1.7+/rels/albums"},
    {"/rels/catalog_spaces", "spaces", "space", "refreshOnce-1.7+/rels/catalog_spaces"},
    {"/rels/updates", "updates", "comment", "refreshOnce-1.8+comments"},
};

class Pass final : public Object {
 public:
  explicit Pass(const Context& context) : context_(context) {}
  std::string_view className() const noexcept override { return "HxZuDownloadTask"; }

  Promise<bool, int, bool> runP() {
    const Outcome outcome = co_await settled(readP());
    if (outcome.isError()) reportFailure(outcome);
    co_return outcome;
  }

 private:
  Promise<bool, int, bool> readP() {
    catalog_ = co_await rootP();
    for (const Backfill& backfill : kBackfills) co_await backfillP(backfill);
    capture_->set("updateCatalogRootInfoP_DONE", true);
    co_return updatesP();
  }

  /// Sends a request and returns the decoded response.
  Promise<Table> getP(std::string url) {
    const auto [body, info] = co_await context_.zuUser->getP(url, {.compositeErrorData = true});
    co_return UpdatesFeed::pageIn(body);
  }
  void reportAccess() const {
    context_.existsOnZuB.set(true);
    context_.accessErrorB.set(false);
    context_.serviceAvailableB.set(true);
  }
  void reportDownload() const {
    reportAccess();
    context_.hasDownloadedSuccessfullyB.set(true);
  }
  Promise<void> setStateP(const char* key, const Value& value) {
    return context_.docStore->setLocalStateP(key, value);
  }

  // The catalog itself.

  Promise<Table> rootP() {
    auto& roots = Downloads::current().roots;
    const std::string& url = context_.catalogUrl;
    if (auto found = roots.find(url); found != roots.end() && !found->second->isCanceled())
      return found->second;
    return roots[url] = fetchRootP()->observeP([url](const Outcome& outcome) {
      auto forget = [url] { Downloads::current().roots.erase(url); };
      if (!outcome.isData()) return forget();
      HxTimer::afterDelayDo(kRootLifetime, forget);
    });
  }

  Promise<Table> fetchRootP() {
    const Table catalog = co_await getP(context_.catalogUrl);
    if (catalog.empty()) co_return catalog;
    reportAccess();
    const Table users = co_await getP(context_.catalogUrl + "/users");
    if (users.empty()) co_return catalog;
    if (users.length() == 0) {
      log_.warn("attempt to write empty users block! catalogInfo = %s", catalog);
      co_return catalog;
    }
    Table value = withoutNotes(catalog);
    value.set("catalogUsers", users);
    co_await context_.docStore->setServerValueP("catalog", context_.catalogId, value);
    co_return catalog;
  }

  // Lists that are read once.

  Promise<void> backfillP(Backfill backfill) {
    const Value reached = co_await context_.docStore->localStateP(kNextLink);
    Value link = co_await context_.docStore->localStateP(backfill.key);
    if (link == "done") co_return;
    if (link.isAbsent()) link = derefOpt(catalog_, "links", backfill.relation, "href");
    if (!link.isText()) co_await Outcome::error("catalogInfo is incomplete");
    const std::string url = absolute(link, catalog_);
    // The list has to be read only up to the position of the feed, which brings the rest.
    const std::string feedSince = reached.isText() ? sinceIn(std::string(reached.text())) : "";
    const std::string since = sinceIn(url);
    if (feedSince.empty() || (!since.empty() && feedSince < since))
      co_return co_await setStateP(backfill.key, "done");

    const Table page = co_await getP(url);
    if (page.empty()) co_return;
    reportDownload();
    Table entries;
    for (const Value& entry : page[backfill.array].tableOrEmpty().items())
      if (backfill.array != std::string_view("updates") || derefOpt(entry, "type") == backfill.type)
        entries.append(entry);
    co_await make<Receiver>(context_)->receiveP(entries, backfill.type);
    Value next = derefOpt(page, "links", "next", "href");
    if (!next.isText() || next == link) next = "done";
    co_await setStateP(backfill.key, next);
  }

  // The feed.

  Promise<bool, int, bool> updatesP() {
    const Value timestamp = co_await readMarkP(kTimestamp);
    Value link = co_await readMarkP(kNextLink);
    // A link from before the service has moved is useless.
    if (link.isText() && originOf(link.text()) != originOf(context_.catalogUrl)) link = {};
    if (timestamp.isAbsent() && link.isAbsent()) {
      capture_->set("flaggedForInitialSync", true);
      co_await setStateP(kIsInitialSync, true);
    }
    std::string url = context_.catalogUrl + "/updates";
    if (timestamp.isText()) url += "?updated_since=" + std::string(timestamp.text());
    if (link.isText()) url = link.text();
    log_.info("HTTP GET %s", url);
    const Ref<Fetch> fetch = fetchFor(url);
    const ServiceAnswer answer = co_await settled(fetch->page);
    if (link.isText() && UpdatesFeed::isRefused(answer)) {
      log_.warn("The service refuses the link to the next updates; those since %s follow",
                timestamp);
      co_await setStateP(kNextLink, {});
      co_return updatesP();
    }
    const auto [body, info] = co_await fetch->page;
    const Table page = UpdatesFeed::pageIn(body);
    if (page.empty()) co_return {false, 0, false};

    reportDownload();
    const Table updates = page["updates"].tableOrEmpty();
    if (updates.length() == 0) co_await setStateP(kIsInitialSync, false);
    co_await make<Receiver>(context_)->receiveP(updates, "");
    UpdatesFeed::addToHistory(updates);
    const Value href = derefOpt(page, "links", "next", "href");
    std::string next = href.isText() ? absolute(href, page) : "";
    // A link that leads nowhere would end the sync of this catalog for good.
    if (originOf(next).empty()) next = "";
    const int count = static_cast<int>(updates.length());
    if (count > 0 && !next.empty())
      Downloads::current().prefetched = make<Fetch>(context_.zuUser, next);
    co_await storePositionP(page["last_updated"], next);
    co_return {count > 0, count, !next.empty() && next != url};
  }

  /// Returns one mark of the position in the feed: a time, or the URL of the next page.
  Promise<Value> readMarkP(const char* key) {
    const Outcome state = co_await settled(context_.docStore->localStateP(key));
    const Value mark = state.isData() ? state[0] : Value();
    capture_->set(key, mark);
    co_return mark;
  }
  /// Stores the position in the feed. If both marks are there the link is used, so it is written
  /// last.
  Promise<void> storePositionP(Value timestamp, std::string link) {
    Ref<ErrorCapture> stored = capture_->begin("updateTimestampOrLink");
    if (timestamp.isText()) {
      stored->set(kTimestamp, timestamp);
      co_await setStateP(kTimestamp, timestamp);
    }
    if (link.empty()) co_return;
    stored->set(kNextLink, link);
    co_await setStateP(kNextLink, link);
  }

  /// Returns the request for this page. It may have been sent in advance.
  Ref<Fetch> fetchFor(const std::string& url) const {
    Ref<Fetch>& next = Downloads::current().prefetched;
    if (next && next->isFor(url, *context_.zuUser)) return std::exchange(next, nullptr);
    HxZuDownloadTask::discardNextPage();
    return make<Fetch>(context_.zuUser, url);
  }

  static std::string absolute(const Value& link, const Table& page) {
    const Value& base = page["base"];
    return checkForRelativeUrlAndAppendBase(
        link.text(), base.isText() ? base.text() : ZuCatalogUrls::baseServerUrl());
  }

  void reportFailure(const ServiceAnswer& answer) {
    const Value& data = answer.body();
    capture_->set("data", data.toText());
    capture_->set("headers", answer.info());
    // The text has the status, the service's code, and a link to a newer app:
    // "403,4999,https://...".
    auto fields = LkStringUtils::split(data.textOrEmpty(), ",");
    fields.resize(3);
    const std::string &code = fields[1], &storeLink = fields[2];
    if (code == "4999" && !storeLink.empty()) context_.storeLinkB.set(storeLink);

    log_.error("download session request failed for catalog ID %s with message %s ",
               context_.catalogId, answer.reason());
    if (answer.isMissing()) context_.existsOnZuB.set(false);
    if (answer.httpStatus == 403)
      context_.accessErrorB.set(code.empty() ? Value(true) : Value(code));
    if (answer.httpStatus == 503) context_.serviceAvailableB.set(false);
  }

  const Context context_;
  const Ref<ErrorCapture> capture_ = context_.errorCapture->begin("downloadLatestFromZuP");
  Log& log_ = Downloads::current().log;
  Table catalog_;
};

}  // namespace

Promise<bool, int, bool> HxZuDownloadTask::downloadLatestFromZuP(const Context& context) {
  return make<Pass>(context)->runP();
}

void HxZuDownloadTask::discardNextPage() {
  if (Ref<Fetch> fetch = std::exchange(Downloads::current().prefetched, nullptr)) fetch->close();
}

namespace {

HttpResult reloadP(Context context, std::string type, std::string url, Value accepted) {
  const auto [body, info] = co_await context.zuUser->getP(url);
  Table entry = UpdatesFeed::pageIn(body);
  if (!HxArguments_uuid::isUuid(entry["_id"]))
    co_return Outcome::error("The service sent a document without an id");
  entry.set("type", type);
  co_await make<Receiver>(context)->receiveP(Table::list({entry}), type, accepted);
  co_return {body, info};
}

}  // namespace

HttpResult HxZuDownloadTask::reloadDocumentP(const Context& context, std::string_view docType,
                                             std::string_view docUrl, const Value& accepted) {
  return reloadP(context, std::string(docType), std::string(docUrl), accepted)->runUntilDoneP();
}

Promise<void> HxZuDownloadTask::receiveP(const Context& context, const Table& entries,
                                         std::string_view docType) {
  return make<Receiver>(context)->receiveP(entries, std::string(docType));
}

}  // namespace talvo
