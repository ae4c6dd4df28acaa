#include "transfers/HxZuDownloadTask.h"

#include "accounts/ServiceError.h"
#include "accounts/ZuCatalogUrls.h"
#include "core/HxArguments_uuid.h"
#include "core/HxTimer.h"
#include "core/LkTableUtils.h"
#include "documents/AssetFields.h"
#include "net/HxURI.h"
#include "runtime/HxDiagnosticLog.h"
#include "transfers/UpdatesFeed.h"
#include "transfers/ZuCatalogUploadStatus.h"
#include "util/LkFileUtils.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using HxZuDownloadTask::Context;
using LkTableUtils::derefOpt;
using ZuCatalogUrls::checkForRelativeUrlAndAppendBase;

constexpr double kRootStaysGood = 5;  // seconds

// What the catalog's store remembers of the feed.
constexpr const char* kTimestamp = "zuCentralTimestamp";
constexpr const char* kNextLink = "zuNextUpdatesLink";
constexpr const char* kIsInitialSync = "isDoingInitialSync";

/// The next page of a feed, on its way while the sync does other things.
class Fetch final : public Closeable {
 public:
  Fetch(const Ref<ZuUser>& user, std::string url)
      : user(user), url(std::move(url)), page(user->getP(this->url, {.compositeErrorData = true})) {
    page->runAttachedTo(this);
  }
  std::string_view className() const noexcept override { return "Fetch"; }

  const Ref<ZuUser> user;
  const std::string url;
  const HttpResult page;
};

/// What all passes of a thread share.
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
  void letGo() override {
    roots.clear();
    prefetched = nullptr;
  }

  std::map<std::string, Promise<Table>> roots;  // by the catalogs' addresses, while they are good
  Ref<Fetch> prefetched;
  std::map<std::string, int, std::less<>> receivedByType;
  Log& log = LkLogging::log("HxZuDownloadTask");
};

Table tableOrNone(const Value& value) { return value.isTable() ? value.table() : Table(); }

/// What the service has of a document. Notes that only a device may make are left out: another
/// member's would read as this device's own, and name its files.
Table withoutNotes(const Table& entry) {
  Table value = entry.copy();
  for (auto [key, field] : entry) {
    if (!key.isText() || !key.text().starts_with('_')) continue;
    const bool isKnown =
        key == "_brasswickId" || (key == "_zuCentralRevisionId" && HxArguments_uuid::isUuid(field));
    if (!isKnown) value.set(key, {});
  }
  return value;
}

/// An entry as `setServerValuesP` takes it.
Table documentOf(std::string_view type, const Table& entry) {
  Table value = withoutNotes(entry);
  value.set("base", {});
  if (type == Document::kAsset) {
    Table metadata = std::exchange(value, withoutNotes(tableOrNone(entry["payload"])));
    for (const char* key : {"payload", "id"}) metadata.set(key, {});
    value.set("_serverProvidedMetadata", metadata);
  }
  return {{"docType", type}, {"docId", entry["_id"]}, {"value", value}};
}

/// "2026-12-31T17:20:30Z" in an address that asks for what was updated since.
std::string sinceIn(const std::string& url) {
  constexpr std::string_view kBegin = "updated_since=";
  const std::string plain = HxURI::unescape(url);
  size_t begin = plain.find(kBegin);
  if (begin == plain.npos) return {};
  begin += kBegin.size();
  return plain.substr(begin, plain.find('&', begin) - begin);
}

/// Puts an asset's files where the user finds them. A proxy can be made again.
void discardFiles(const Table& asset) {
  using ZuCatalogUploadStatus::checkAndCorrectLocalPath;
  for (const auto& place : {AssetFields::originalFilePath, AssetFields::latestOriginalFilePath})
    if (auto path = place.in(asset))
      if (Outcome moved = LkFileUtils::moveToTrash(checkAndCorrectLocalPath(std::string(*path)));
          !moved.isData())
        Downloads::current().log.warn("the file of a deleted photo stays: %s", moved.message());
  if (auto path = AssetFields::proxyFilePath.in(asset))
    (void)LkFileUtils::remove(checkAndCorrectLocalPath(std::string(*path)));
}

/// Stores what the service sends of one catalog.
class Receiver final : public Object {
 public:
  explicit Receiver(const Context& context)
      : store_(context.docStore), index_(context.indexStore) {}
  std::string_view className() const noexcept override { return "Receiver"; }

  /// Stores the entries in their order. Those in a row that bring something are written in one go.
  Promise<void> receiveP(const Table& entries, std::string_view defaultType) {
    Table steps;  // documents to store, and deletions
    Table documents;
    auto endDocuments = [&] {
      if (!documents.empty()) steps.append(Table{{"documents", std::exchange(documents, Table())}});
    };
    for (const Value& value : entries.items()) {
      const Table entry = tableOrNone(value);
      const std::string_view type = entry["type"].isText() ? entry["type"].text() : defaultType;
      if (type.empty()) continue;
      ++Downloads::current().receivedByType[std::string(type)];
      if (!HxArguments_uuid::isUuid(entry["_id"])) continue;
      if (entry["deleted"].isTrue()) {
        endDocuments();
        steps.append(Table{{"type", type}, {"id", entry["_id"]}});
      } else {
        documents.append(documentOf(type, entry));
      }
    }
    endDocuments();
    return Promise<void>(LkPromises::allP(
        [self = Ref(this)](const Table& step) {
          if (step["documents"].isTable()) return self->storeP(step["documents"].table());
          return self->deleteP(std::string(step["type"].text()), std::string(step["id"].text()));
        },
        steps));
  }

 private:
  Promise<void> storeP(const Table& documents) {
    return store_->setServerValuesP(documents)->mapDataP([](const Table& refused) {
      for (const Value& document : refused.items())
        Downloads::current().log.error("the store refuses document %s: %s",
                                       document.table()["docId"], document.table()["error"]);
      return Resolved<void>();
    });
  }

  Promise<void> deleteP(const std::string& type, const std::string& id) {
    Promise<void> begun = Outcome::data(true);
    if (type == Document::kAsset)
      begun = store_->docValueOnceP(type, id)->mapDataP([](const Value& asset, const Value&) {
        discardFiles(asset.table());
        return Resolved<void>();
      });
    return begun
        ->mapDataP([self = Ref(this), type, id] {
          return self->store_->setServerValueP(type, id, {{"_deleted", true}});
        })
        ->mapDataP([self = Ref(this), type, id] { return self->deleteMembershipsP(type, id); });
  }

  /// The service tells nothing of those that went with an asset, an album or a space.
  Promise<void> deleteMembershipsP(std::string_view type, const std::string& id) {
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
    Promise<void> done = Outcome::data(true);
    for (const auto& memberships : kMemberships)
      if (memberships.deleted == type)
        done = done->mapDataP([self = Ref(this), &memberships, id] {
          return self->deleteMembershipsP(memberships.docType, memberships.sql, id);
        });
    return done;
  }
  Promise<void> deleteMembershipsP(const char* docType, const char* sql, const std::string& id) {
    return index_->queryP(sql, {id})->mapDataP([self = Ref(this), docType](const Rows& rows) {
      Table documents;
      for (auto [docId] : rows.as<std::string_view>())
        documents.append(
            Table{{"docType", docType}, {"docId", docId}, {"value", Table{{"_deleted", true}}}});
      return self->storeP(documents);
    });
  }

  const Ref<DocumentStore> store_;
  const Ref<HxIndexStore> index_;
};

/// A list of the service that is read once, page by page, beside the feed.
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

  Promise<bool, int> runP() {
    Ref<Pass> self(this);
    return rootP()
        ->mapDataP([self](const Table& catalog) {
          self->catalog_ = catalog;
          return self->backfillP(kBackfills[0]);
        })
        ->mapDataP([self] { return self->backfillP(kBackfills[1]); })
        ->mapDataP([self] { return self->backfillP(kBackfills[2]); })
        ->mapDataP([self] {
          self->capture_->set("updateCatalogRootInfoP_DONE", true);
          return self->marksP();
        })
        ->mapDataP([self](const Value& timestamp, const Value& link) {
          return self->updatesP(timestamp, link);
        })
        ->observeP([self](const Outcome& outcome) {
          if (outcome.isError()) self->takeFailure(outcome);
        });
  }

 private:
  /// Asks the service, and gives the decoded answer.
  Promise<Table> getP(const std::string& url) {
    return context_.zuUser->getP(url, {.compositeErrorData = true})
        ->mapDataP(
            [](const Ref<DataBlob>& body, const Table&) { return UpdatesFeed::pageIn(body); });
  }
  void noteGoodAnswer() const {
    context_.existsOnZuB.set(true);
    context_.accessErrorB.set(false);
    context_.serviceAvailableB.set(true);
  }
  void noteGoodPage() const {
    noteGoodAnswer();
    context_.hasDownloadedSuccessfullyB.set(true);
  }
  Promise<void> rememberP(const char* key, const Value& value) {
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
      HxTimer::afterDelayDo(kRootStaysGood, forget);
    });
  }

  Promise<Table> fetchRootP() {
    return getP(context_.catalogUrl)
        ->mapDataP([self = Ref(this)](const Table& catalog) -> Resolved<Table> {
          if (catalog.empty()) return catalog;
          self->noteGoodAnswer();
          return self->getP(self->context_.catalogUrl + "/users")
              ->mapDataP([self, catalog](const Table& users) {
                return self->storeCatalogP(catalog, users);
              });
        });
  }

  Promise<Table> storeCatalogP(const Table& catalog, const Table& users) {
    Promise<Table> known = Outcome::data(catalog);
    if (users.empty()) return known;
    if (users.length() == 0) {
      log_.warn("attempt to write empty users block! catalogInfo = %s", catalog);
      return known;
    }
    Table value = withoutNotes(catalog);
    value.set("catalogUsers", users);
    return context_.docStore->setServerValueP("catalog", context_.catalogId, value)
        ->mapDataP([known] { return known; });
  }

  // Lists that are read once.

  Promise<void> backfillP(const Backfill& backfill) {
    return context_.docStore->localStateP(kNextLink)->mapDataP(
        [self = Ref(this), &backfill](const Value& feedLink) {
          return self->context_.docStore->localStateP(backfill.key)
              ->mapDataP([self, &backfill, feedLink](const Value& link) {
                return self->backfillP(backfill, feedLink, link);
              });
        });
  }

  Promise<void> backfillP(const Backfill& backfill, const Value& feedLink, Value link) {
    if (link == "done") return Outcome::data(true);
    if (link.isAbsent()) link = derefOpt(catalog_, "links", backfill.relation, "href");
    if (!link.isText()) return Outcome::error("catalogInfo is incomplete");
    const std::string url = absolute(link, catalog_);
    // What the feed still has to bring needn't be read twice.
    const std::string reached = feedLink.isText() ? sinceIn(std::string(feedLink.text())) : "";
    const std::string since = sinceIn(url);
    if (reached.empty() || (!since.empty() && reached < since))
      return rememberP(backfill.key, "done");

    return getP(url)->mapDataP([self = Ref(this), &backfill, link](const Table& page) {
      if (page.empty()) return Promise<void>(Outcome::data(true));
      self->noteGoodPage();
      Table entries;
      for (const Value& entry : tableOrNone(page[backfill.array]).items())
        if (backfill.array != std::string_view("updates") ||
            derefOpt(entry, "type") == backfill.type)
          entries.append(entry);
      Value next = derefOpt(page, "links", "next", "href");
      if (!next.isText() || next == link) next = "done";
      return self->receiveP(entries, backfill.type)->mapDataP([self, &backfill, next] {
        return self->rememberP(backfill.key, next);
      });
    });
  }

  // The feed.

  /// How far it has been read: a time, and the address of the next page.
  Promise<Value, Value> marksP() {
    auto readP = [self = Ref(this)](const char* key) {
      return self->context_.docStore->localStateP(key)->mapP([self, key](const Outcome& state) {
        const Value mark = state.isData() ? state[0] : Value();
        self->capture_->set(key, mark);
        return Outcome::data(mark);
      });
    };
    return readP(kTimestamp)->mapDataP([readP](const Value& timestamp) {
      return readP(kNextLink)->mapDataP(
          [timestamp](const Value& link) { return Resolved<Value, Value>(timestamp, link); });
    });
  }

  Promise<bool, int> updatesP(const Value& timestamp, const Value& link) {
    Promise<void> begun = Outcome::data(true);
    if (timestamp.isAbsent() && link.isAbsent()) {
      capture_->set("flaggedForInitialSync", true);
      begun = rememberP(kIsInitialSync, true);
    }
    std::string url = context_.catalogUrl + "/updates";
    if (timestamp.isText()) url += "?updated_since=" + std::string(timestamp.text());
    if (link.isText()) url = link.text();
    return begun
        ->mapDataP([self = Ref(this), url] {
          self->log_.info("HTTP GET %s", url);
          self->fetch_ = self->takeFetch(url);
          return self->fetch_->page;
        })
        ->mapDataP([self = Ref(this)](const Ref<DataBlob>& body, const Table&) {
          return self->takePageP(UpdatesFeed::pageIn(body));
        });
  }

  /// The page that is on its way already, if it is this one.
  Ref<Fetch> takeFetch(const std::string& url) const {
    Ref<Fetch> fetch = std::exchange(Downloads::current().prefetched, nullptr);
    if (fetch && fetch->url == url && fetch->user == context_.zuUser) return fetch;
    if (fetch) fetch->close();
    return make<Fetch>(context_.zuUser, url);
  }

  Promise<bool, int> takePageP(const Table& page) {
    if (page.empty()) return Outcome::data(false, 0);
    noteGoodPage();
    const Table updates = tableOrNone(page["updates"]);
    return receiveP(updates, "")->mapDataP([self = Ref(this), page, updates] {
      const Value href = derefOpt(page, "links", "next", "href");
      std::string next = href.isText() ? absolute(href, page) : "";
      // One that leads nowhere would end the sync of this catalog for good.
      if (originOf(next).empty()) next = "";
      UpdatesFeed::addToHistory(updates);
      const int count = static_cast<int>(updates.length());
      if (count > 0 && !next.empty())
        Downloads::current().prefetched = make<Fetch>(self->context_.zuUser, next);
      return self->rememberMarksP(page["last_updated"], next)->mapDataP([count] {
        return Resolved<bool, int>(count > 0, count);
      });
    });
  }

  /// The link counts when both are there, so it comes last.
  Promise<void> rememberMarksP(const Value& timestamp, const std::string& link) {
    Ref<ErrorCapture> stored = capture_->begin("updateTimestampOrLink");
    Promise<void> done = Outcome::data(true);
    if (timestamp.isText()) {
      stored->set(kTimestamp, timestamp);
      done = rememberP(kTimestamp, timestamp);
    }
    if (link.empty()) return done;
    return done->mapDataP([self = Ref(this), stored, link] {
      stored->set(kNextLink, link);
      return self->rememberP(kNextLink, link);
    });
  }

  Promise<void> receiveP(const Table& entries, std::string_view defaultType) {
    if (entries.length() == 0) return rememberP(kIsInitialSync, false);
    return make<Receiver>(context_)->receiveP(entries, defaultType);
  }

  static std::string absolute(const Value& link, const Table& page) {
    const Value& base = page["base"];
    return checkForRelativeUrlAndAppendBase(
        link.text(), base.isText() ? base.text() : ZuCatalogUrls::baseServerUrl());
  }

  void takeFailure(const Outcome& outcome) {
    const Value& data = outcome[0];
    const Value& info = outcome[1];
    capture_->set("data", data.toText());
    capture_->set("headers", info);
    // "403,4999,https://...": the status, the service's code, and where there is a newer app.
    auto fields = LkStringUtils::split(data.isText() ? data.text() : "", ",");
    fields.resize(3);
    const std::string &code = fields[1], &storeLink = fields[2];
    if (code == "4999" && !storeLink.empty()) context_.storeLinkB.set(storeLink);

    const Value status = derefOpt(info, "status_code");
    log_.error("download session request failed for catalog ID %s with message %s ",
               context_.catalogId, status.isText() ? status : Value(data.toText()));
    if (ServiceError::saysMissing(info)) context_.existsOnZuB.set(false);
    if (status == "403") context_.accessErrorB.set(code.empty() ? Value(true) : Value(code));
    if (status == "503") context_.serviceAvailableB.set(false);
  }

  const Context context_;
  const Ref<ErrorCapture> capture_ = context_.errorCapture->begin("downloadLatestFromZuP");
  Log& log_ = Downloads::current().log;
  Table catalog_;
  Ref<Fetch> fetch_;
};

}  // namespace

Promise<bool, int> HxZuDownloadTask::downloadLatestFromZuP(const Context& context) {
  return make<Pass>(context)->runP();
}

HttpResult HxZuDownloadTask::reloadDocumentP(const Context& context, std::string_view docType,
                                             std::string_view docUrl) {
  return HttpResult(
      context.zuUser->getP(docUrl)
          ->mapDataP([receiver = make<Receiver>(context), type = std::string(docType)](
                         const Ref<DataBlob>& body, const Table& info) {
            Table entry = UpdatesFeed::pageIn(body);
            if (!HxArguments_uuid::isUuid(entry["_id"]))
              return HttpResult(Outcome::error("The service sent a document without an id"));
            entry.set("type", type);
            return HttpResult(
                receiver->receiveP(Table::list({entry}), type)->mapDataP([body, info] {
                  return Values{body, info};
                }));
          })
          ->runUntilDoneP());
}

Promise<void> HxZuDownloadTask::receiveP(const Context& context, const Table& entries,
                                         std::string_view docType) {
  return make<Receiver>(context)->receiveP(entries, docType);
}

}  // namespace talvo
