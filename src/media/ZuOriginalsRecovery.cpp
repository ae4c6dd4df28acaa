#include "media/ZuOriginalsRecovery.h"

#include "catalog/ZuFilePaths.h"
#include "core/Contains.h"
#include "core/HxTimer.h"
#include "documents/AssetFields.h"
#include "media/LkAssetsLibraryImportService.h"
#include "platform/LkDeviceUtils.h"
#include "transfers/AppFolders.h"
#include "util/HxDigest.h"
#include "util/LkData.h"
#include "util/LkDate.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {

using namespace AssetFields;

constexpr std::string_view kLibrary = "assets-library:";
constexpr double kIndexLifetime = 5;  // seconds

/// An index of the device's photo library. Its keys are the times when the assets were taken, their
/// names, and the ids in their URLs. Several searches in a row share one index.
struct LibraryIndex final : ModuleState {
  void releaseObjects() override { listing = nullptr; }
  /// Lists of assets by these keys. If some assets couldn't be read, the second value says why.
  Promise<Table, std::optional<std::string>> listing;
  HxTimer::Alarm expiry;
};

std::string timeKey(std::string_view date) {
  return "time " + std::string(LkDate::splitIso8601DateUptoSeconds(date).first);
}
std::string nameKey(std::string_view name) { return "name " + std::string(name); }
std::string idKey(std::string_view id) { return "id " + std::string(id); }

/// The id in a library's URL: "...?id=58BEC4F1-FCB6-42E2-B8E2-6668DFCB0B76&ext=JPG".
std::string_view idIn(std::string_view url) {
  constexpr std::string_view kMark = "id=", kDigits = "0123456789ABCDEF-";
  for (size_t at = url.find(kMark); at != url.npos; at = url.find(kMark, at + 1)) {
    const std::string_view rest = url.substr(at + kMark.size());
    const std::string_view id = rest.substr(0, rest.find_first_not_of(kDigits));
    if (!id.empty()) return id;
  }
  return {};
}

Table indexOf(const Table& assets) {
  Table index;
  auto add = [&](const std::string& key, const Value& asset) {
    if (index[key].isAbsent()) index.set(key, Table());
    index[key].table().append(asset);
  };
  for (const Value& entry : assets.items()) {
    const Table asset = entry.table();
    if (asset["creationDate"].isNumber())
      add(timeKey(LkDate::formatDateTimeAsLocal(asset["creationDate"].number())), entry);
    add(nameKey(asset["filename"].toText()), entry);
    const std::string url = asset["url"].toText();
    if (auto id = idIn(url); !id.empty()) add(idKey(id), entry);
  }
  return index;
}

Promise<Table, std::optional<std::string>> listLibraryP() {
  const auto [assets, failure] = co_await LkAssetsLibraryImportService::getAssetsListP();
  co_return {indexOf(assets), failure};
}

std::string_view dateOf(const Table& asset) {
  const auto taken = originalCaptureDate.in(asset);
  return taken ? *taken : captureDate.in(asset).value_or("");
}

/// The URLs of the assets that may be the photo, the likeliest first.
std::vector<std::string> candidatesIn(const Table& index, const Table& asset) {
  std::vector<std::string> urls;
  auto add = [&](const std::string& key) {
    const Value& found = index[key];
    if (!found.isTable()) return;
    for (const Value& each : found.table().items()) {
      std::string url = each.table()["url"].toText();
      if (!contains(urls, url)) urls.push_back(std::move(url));
    }
  };
  add(timeKey(dateOf(asset)));
  if (auto source = fileName.in(asset)) {
    const std::string name = LkPathUtils::leafName(*source);
    add(nameKey(name));
    add(idKey(name.substr(0, name.find('.', 1))));
  }
  return urls;
}

/// Resolves with an asset of the photo library, as `makeAssetDataRequestP` does. Where that
/// function raises an Error, this promise fails.
Promise<Table> assetP(std::string url) {
  co_return LkAssetsLibraryImportService::makeAssetDataRequestP(url);
}

/// A search for one photo's original.
struct Search final : Object {
  Search(const Ref<DocumentStore>& documents, const Ref<HxIndexStore>& index, const Table& asset)
      : documents(documents), index(index), asset(asset) {}
  std::string_view className() const noexcept override { return "Search"; }

  bool isOriginal(std::string_view source, const std::string& digest) const {
    if (auto wanted = sha256.in(asset)) return *wanted == digest;
    return localUrl.in(asset) == source;
  }
  std::string pathFor(std::string_view name) const {
    LkFileUtils::mkdir(folder).valuesOrThrow();
    const std::string imported = LkPathUtils::leafName(fileName.in(asset).value_or(""));
    for (const std::string_view each : {name, std::string_view(imported)})
      if (const Outcome named = LkPathUtils::checkedChild(folder, each); named.isData())
        return named[0].toText();
    return LkPathUtils::child(folder, "missing_file");
  }

  /// Sets `found` if the file is the original.
  void tryFile(const std::string& source) {
    const auto file = LkFileUtils::fileAttributesAtPath(source);
    // A file without a size may be endless, such as a device, and a file of another size can't be
    // the original.
    if (!file || file->fileSize == 0 ||
        file->fileSize != fileSize.in(asset).value_or(file->fileSize))
      return;
    if (isOriginal(source, HxDigest::digestFile(source, "SHA256").hex))
      found = {LkPathUtils::leafName(source),
               [=](auto& path) { return LkFileUtils::copyToUniquelyNamedFile(source, path); }};
  }

  /// Sets `found` if the asset of the photo library is the original.
  void tryAsset(const std::string& url, const Table& item) {
    const std::string name = item["originalFilename"].toText();
    if (const Ref bytes(item["originalData"].as<DataBlob>()); bytes) {
      if (isOriginal(url, HxDigest::digest(bytes->view(), "SHA256").hex))
        found = {name, [=](auto& path) { return LkData::saveToUniquelyNamedFile(*bytes, path); }};
    } else if (item["alreadyCopiedPath"].isText()) {
      const std::string copy = item["alreadyCopiedPath"].toText();
      if (isOriginal(url, HxDigest::digestFile(copy, "SHA256").hex)) {
        found = {name, [=](auto& path) { return LkFileUtils::moveToUniquelyNamedFile(copy, path); },
                 copy};
      } else {
        (void)LkFileUtils::remove(copy);
      }
    }
  }
  /// Tries the assets until one is the original. If some couldn't be read, resolves with the
  /// reason.
  Promise<std::optional<std::string>> tryAssetsP(std::vector<std::string> urls) {
    std::optional<std::string> failure;
    for (const std::string& url : urls) {
      if (found) break;
      const Outcome item = co_await settled(assetP(url));
      if (item.isData()) {
        tryAsset(url, item[0].table());
      } else {
        failure = item.message();
      }
    }
    co_return failure;
  }

  Promise<void> searchLibraryP() {
    auto& library = Universe::current().state<LibraryIndex>();
    if (!library.listing) library.listing = listLibraryP();
    library.expiry = HxTimer::Alarm(HxTimer::dueTick(kIndexLifetime),
                                    [&library](HxTimer::End) { library.listing = nullptr; });
    const auto [assets, unlisted] = co_await library.listing;
    const auto unread = co_await tryAssetsP(candidatesIn(assets, asset));
    // The original may be one of the assets that can't be read at the moment.
    if (!found && (unlisted || unread)) co_await Outcome::error(unlisted ? *unlisted : *unread);
  }

  Promise<void> searchP() {
    std::vector<std::string> urls;
    for (const auto* field : {&localUrl, &importedFilePath, &importedAssetUrl}) {
      const std::string source(field->in(asset).value_or(""));
      if (source.starts_with(kLibrary)) {
        urls.push_back(source);
      } else if (!source.empty() && !found) {
        tryFile(source);
      }
    }
    const bool isFromLibrary =
        !urls.empty() || importedFolder.in(asset).value_or("").starts_with(kLibrary);
    if (found || !isFromLibrary) co_return;
    // Assets that can't be found may have other URLs now.
    (void)co_await tryAssetsP(urls);
    if (!found && sha256.in(asset)) co_await searchLibraryP();
  }
  Promise<std::string> storeFoundP() {
    co_return AppFolders::writeP(*index, pathFor(found->name), found->store);
  }
  Promise<void> runP() {
    if (importedOnDevice.in(asset) == LkDeviceUtils::current().deviceName) co_await searchP();
    std::optional<std::string> path;
    if (found) {
      const Outcome kept = co_await settled(storeFoundP());
      if (!kept.isData() && !found->copy.empty()) (void)LkFileUtils::remove(found->copy);
      // On a full disk, the error ends this search, but the original doesn't count as lost: there
      // will be another search.
      path = (co_await kept).toText();
    }
    co_await recordResultP(path);
  }

  /// Writes into the asset's document how the search has ended.
  Running<void> recordResultP(const std::optional<std::string>& path) const {
    Table overlay;
    if (path) {
      originalFilePath.set(overlay, *path);
      original.isInCacheFolder.set(overlay, false);
      if (originalStatus.in(asset)) originalStatus.remove(overlay);
    } else {
      originalStatus.set(overlay, "lost");
    }
    recoveryEffort.set(overlay, path ? "mission accomplished" : "situation hopeless");
    return documents->editP(Document::kAsset, Document::idOf(asset), overlay);
  }

  const Ref<DocumentStore> documents;
  const Ref<HxIndexStore> index;
  const Table asset;
  const std::string folder = ZuFilePaths::originalsFolderForDate(
      ZuFilePaths::getStandardOriginalFolderDocumentsPath(documents->catalogId()), dateOf(asset));
  struct Found {
    std::string name;
    std::function<Outcome(const std::string& path)> store;
    std::string copy = {};  // that the photo library has made for this search
  };
  std::optional<Found> found;  // the original
};

}  // namespace

Running<void> ZuOriginalsRecovery::recoveryEffortOriginalP(const Ref<DocumentStore>& documents,
                                                           const Ref<HxIndexStore>& index,
                                                           const Table& asset) {
  return make<Search>(documents, index, asset)->runP();
}

Running<void> ZuOriginalsRecovery::recoverLostOriginalP(const Ref<DocumentStore>& documents,
                                                        std::string_view assetId,
                                                        std::string_view path) {
  Table overlay;
  importedFilePath.set(overlay, path);
  importedOnDevice.set(overlay, LkDeviceUtils::current().deviceName);
  recoveryEffort.set(overlay, "original");
  return documents->editP(Document::kAsset, assetId, overlay);
}

}  // namespace talvo
