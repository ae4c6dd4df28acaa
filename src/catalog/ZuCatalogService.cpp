#include "catalog/ZuCatalogService.h"

#include "accounts/ZuCatalogUrls.h"
#include "catalog/ZuCatCache.h"
#include "catalog/ZuCatDiagnosticLog.h"
#include "catalog/ZuCatalogIndexDefinitions.h"
#include "catalog/ZuFilePaths.h"
#include "core/HxArguments_uuid.h"
#include "docstore/slots/HxDocStore.h"
#include "documents/Document.h"
#include "runtime/HxReachability.h"
#include "transfers/WompaMessages.h"
#include "util/LkDate.h"
#include "util/LkFileUtils.h"

namespace talvo {

namespace {

constexpr size_t kReachabilityLogged = 10;

struct Catalogs final : ModuleState {
  static Catalogs& current() { return Universe::current().state<Catalogs>(); }
  void releaseObjects() override { wompa = nullptr; }

  WeakRegistry<std::string, ZuCatalogServiceImp> shared;  // by id
  std::map<const ZuCatalogServiceImp*, size_t> handles;   // number of handles
  Ref<HxWorkerThread> wompa = make<HxWorkerThread>(WompaMessages::kWorker);
};

Behavior<bool> watchedUser(ZuUser& user) {
  Behavior<bool> isCurrent = user.isCurrentUserB();
  if (isCurrent->valueNow() == true) return isCurrent;
  LkLogging::log("ZuCatalogService")
      .error("Creating ZuCatalogService with invalid ZuUser object at %s", ":traceback:");
  throw Error("ZuCatalogService: zuUser is not current user");
}

Ref<ZuCatalogServiceImp> sharedFor(std::string_view catalogId, const Ref<ZuUser>& user) {
  auto& shared = Catalogs::current().shared;
  if (Ref<ZuCatalogServiceImp> known = shared.find(catalogId)) {
    const bool isOfUser = &known->zuUser() == user.get();
    // A catalog that was deleted from this device may be opened again. It then needs a new object.
    if (isOfUser && known->hasBeenDeletedB()->valueNow() != true) return known;
    watchedUser(*user);  // raises an Error if signed out, before anything closes
    if (!isOfUser)
      Universe::current().process().print(
          "Closing existing reference to catalog: changing user ID");
    known->close();
  }
  auto made = make<ZuCatalogServiceImp>(catalogId, user, ZuCatalogServiceImp::Mode::shared);
  shared.set(made->getCatalogId(), made.get());
  return made;
}

std::string madeFolder(std::string path) {
  LkFileUtils::mkdir(path).valuesOrThrow();
  return path;
}

}  // namespace

Ref<ZuCatalogServiceImp> ZuCatalogServiceImp::openDirectly(std::string_view catalogId,
                                                           const Ref<ZuUser>& user) {
  return make<ZuCatalogServiceImp>(catalogId, user, Mode::direct);
}

ZuCatalogServiceImp::ZuCatalogServiceImp(std::string_view catalogId, const Ref<ZuUser>& user,
                                         Mode mode)
    : mode_(mode),
      catalogId_(Uuid(catalogId).text()),
      user_(user),
      isCurrentUser_(watchedUser(*user)),
      documents_(DocumentStore::open(catalogId_)),
      index_(ZuCatalogIndexDefinitions::indexOver(documents_)),
      originalsInDocuments_(
          madeFolder(ZuFilePaths::getStandardOriginalFolderDocumentsPath(catalogId_))),
      originalsInCaches_(madeFolder(ZuFilePaths::getStandardOriginalFolderCachesPath(catalogId_))),
      storeLink_(LkReactive::constantB()),
      downloadOriginals_(LkReactive::constantB()),
      reachability_(HxReachability::hostIsReachableB(ZuCatalogUrls::baseServerUrl())) {
  isCurrentUser_->onDataB([this](bool isCurrent) {
    if (!isCurrent) close();
  });
  if (mode == Mode::shared) {
    storeLink_ = wompa().requestB(WompaMessages::storeLinkB(catalogId_), {Value()});
    downloadOriginals_ =
        wompa().requestB(WompaMessages::getZuDownloadOriginalsEnabled(), {Value()});
    downloadOriginals_->onDataB([this](Value isEnabled) {
      if (isEnabled.isBoolean())
        ZuCatCache::setDownloadOriginalsEnabled(*this, isEnabled.boolean());
    });
  }
  reachability_->onDataB([this](Value status) { logReachability(status); });
  if (mode == Mode::shared) ZuCatDiagnosticLog::addToReports(*this);
  mustClose();  // the behaviours above call this object until it closes
}

void ZuCatalogServiceImp::onClose() {
  WithStates::onClose();
  isCurrentUser_->close();
  storeLink_->close();
  downloadOriginals_->close();
  accessError_->close();
  reachability_->close();
  if (name_) name_->close();
  index_->close();
  documents_.close();
}

Behavior<Value> ZuCatalogServiceImp::nameB() {
  if (!name_) name_ = docStore().fieldB(Document::kCatalog, catalogId_, "name");
  return name_->relayB();
}

void ZuCatalogServiceImp::setHasBeenDeleted() {
  hasBeenDeleted_.set(true);
  if (const auto open = Catalogs::current().shared.find(catalogId_))
    open->hasBeenDeleted_.set(true);
}

void ZuCatalogServiceImp::logReachability(const Value& status) {
  if (reachabilityLog_.size() == kReachabilityLogged) reachabilityLog_.pop_front();
  reachabilityLog_.push_back(Table{{"status", status.isTrue() ? status : "nil"},
                                   {"time", LkDate::timeInIso8601FormatWithTimeZone()}});
}

Table ZuCatalogServiceImp::zuHostReachabilityLog() const {
  Table log;
  for (const Value& entry : reachabilityLog_) log.append(entry);
  return log;
}

HxWorkerThread& ZuCatalogServiceImp::wompa() { return *Catalogs::current().wompa; }

// Handles.

ZuCatalogService::ZuCatalogService(std::string_view catalogId, const Ref<ZuUser>& user)
    : catalog_(sharedFor(catalogId, user)) {
  Catalogs::current().handles[catalog_.get()]++;
}

ZuCatalogService::~ZuCatalogService() { releaseCatalog(); }

void ZuCatalogService::onClose() { releaseCatalog(); }

void ZuCatalogService::releaseCatalog() {
  if (std::exchange(isReleased_, true)) return;
  auto& handles = Catalogs::current().handles;
  auto found = handles.find(catalog_.get());
  if (--found->second > 0) return;
  handles.erase(found);
  catalog_->close();
}

}  // namespace talvo
