// The module with which scripts use a library:
//
//   local library = ZuCatalogService.make(id)
//   local album = wait(library:createAlbumP("Norway"))
//   wait(library:addAssetsToAlbumP(album, photos))

#include "accounts/ZuAccountService.h"
#include "catalog/ZuCatAbuse.h"
#include "catalog/ZuCatActivity.h"
#include "catalog/ZuCatAlbumSharing.h"
#include "catalog/ZuCatAlbums.h"
#include "catalog/ZuCatCache.h"
#include "catalog/ZuCatCaptions.h"
#include "catalog/ZuCatCatalog.h"
#include "catalog/ZuCatCollections.h"
#include "catalog/ZuCatComments.h"
#include "catalog/ZuCatConflicts.h"
#include "catalog/ZuCatCopying.h"
#include "catalog/ZuCatDateCorrection.h"
#include "catalog/ZuCatDeletion.h"
#include "catalog/ZuCatDiagnosticLog.h"
#include "catalog/ZuCatErrors.h"
#include "catalog/ZuCatEvents.h"
#include "catalog/ZuCatExports.h"
#include "catalog/ZuCatFavorites.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "catalog/ZuCatProxies.h"
#include "catalog/ZuCatSelection.h"
#include "catalog/ZuCatSharing.h"
#include "catalog/ZuCatSyncStatus.h"
#include "catalog/ZuCatUsers.h"
#include "import/ZuCatImport.h"
#include "media/HxZuRenditionServer.h"
#include "media/ZuCatOriginals.h"
#include "tools/ToolsModules.h"
#include "tools/script/ScriptMethods.h"

namespace talvo {

namespace {

using Library = Ref<ZuCatalogService>;

/// A text parameter for which scripts can also pass nil or false.
struct Text {
  operator std::string_view() const { return text; }
  operator std::string() const { return text; }
  std::string text;
};
/// A parameter with two choices, given as a boolean. False, or leaving it out, means the first.
template <class Choice>
struct Flag {
  operator Choice() const { return static_cast<Choice>(isSet); }
  bool isSet;
};

/// The type that replaces a C++ parameter when the function is called by a script.
template <class P>
struct Given {
  using Type = P;
};
template <>
struct Given<std::string_view> {
  using Type = Text;
};
template <>
struct Given<std::string> {
  using Type = Text;
};
template <class P>
requires std::is_enum_v<P>
struct Given<P> {
  using Type = Flag<P>;
};

/// Adds a function whose first parameter is a catalog.
template <class R, class... P>
void add(Module& module, const char* name, R (*function)(Catalog&, P...)) {
  method(module, name,
         [function](Library library, typename Given<std::remove_cvref_t<P>>::Type... values) -> R {
           return function(*library, values...);
         });
}

/// Returns the scope of an album's photos. `filter` is the name of a filter, or a list of names.
/// Both arguments can be left out.
PhotoScope scope(const Text& albumId, const Value& filter) {
  PhotoScope result{.albumId = albumId};
  if (filter.isText()) result.filter = {filter.toText()};
  for (const Value& name : filter.tableOrEmpty().items()) result.filter.push_back(name.toText());
  return result;
}

}  // namespace

template <>
struct Parameter<Text> {
  static constexpr std::string_view name = "string";
  static bool fits(const Value& value) { return value.isText() || !value.isTrue(); }
  static Text read(const Value& value) { return {value.textOrEmpty()}; }
};
template <class Choice>
struct Parameter<Flag<Choice>> {
  static constexpr std::string_view name = "boolean";
  static bool fits(const Value& value) { return value.isAbsent() || value.isBoolean(); }
  static Flag<Choice> read(const Value& value) { return {value.isTrue()}; }
};

namespace {

void addItself(Module& module) {
  method(module, "make", [](std::string_view id) {
    return make<ZuCatalogService>(id, ZuAccountService::neededUser());
  });
  method(module, "close", &Closeable::close);
  method(module, "getCatalogId", [](Library library) { return library->shared()->getCatalogId(); });
  method(module, "nameB", [](Library library) { return library->shared()->nameB(); });
  method(module, "docStore", [](Library library) { return Ref(&library->shared()->docStore()); });
  method(module, "indexStore",
         [](Library library) { return Ref(&library->shared()->indexStore()); });
  method(module, "sizeOfIndexQueueB",
         [](Library library) { return library->shared()->sizeOfIndexQueueB(); });

  using namespace ZuCatCatalog;
  add(module, "canAccessB", canAccessB);
  add(module, "deleteLocalCatalogAndAssetsP", deleteLocalCatalogAndAssetsP);
  method(module, "sendDiagnosticLogData",
         [](Library library) { ZuCatDiagnosticLog::sendDiagnosticLogData(*library); });
  using namespace ZuCatCache;
  add(module, "setPurgeEnabled", setPurgeEnabled);
  add(module, "setDownloadOriginalsEnabled", setDownloadOriginalsEnabled);
}

void addSync(Module& module) {
  using namespace ZuCatSyncStatus;
  add(module, "setSyncEnabled", setSyncEnabled);
  add(module, "syncEnabledB", syncEnabledB);
  add(module, "syncNowP", syncNowP);
  add(module, "serviceAvailableB", serviceAvailableB);
  add(module, "isUploadingToZuB", isUploadingToZuB);
  add(module, "isDownloadingFromZuB", isDownloadingFromZuB);
  add(module, "downloadingFromZuProgressB", downloadingFromZuProgressB);
  add(module, "uploadingToZuProgressB", uploadingToZuProgressB);
  add(module, "hasCompletedInitialSyncB", hasCompletedInitialSyncB);
  add(module, "uploadStatusB", uploadStatusB);
  add(module, "raw_isUploadingToZuB", raw_isUploadingToZuB);
  add(module, "DEBUG_generatePhotoStatusReportP", DEBUG_generatePhotoStatusReportP);
  using namespace ZuCatErrors;
  add(module, "uploadErrorB", uploadErrorB);
  add(module, "downloadErrorB", downloadErrorB);
  add(module, "raw_uploadErrorB", raw_uploadErrorB);
  add(module, "raw_downloadErrorB", raw_downloadErrorB);
  add(module, "storeLinkP", storeLinkP);
  using namespace ZuCatConflicts;
  add(module, "hasConflictB", hasConflictB);
  add(module, "anyPhotoHasConflictB", anyPhotoHasConflictB);
  add(module, "countOfPhotosWithConflictsB", countOfPhotosWithConflictsB);
  add(module, "getChangeDetailsP", getChangeDetailsP);
  // `resolveWith` is "local", "server" or "fork".
  method(module, "resolveConflictP",
         [](Library library, std::string assetId, std::string_view resolveWith) {
           return resolveConflictP(*library, assetId, toResolveWith(resolveWith));
         });
}

void addCollections(Module& module) {
  using namespace ZuCatCollections;
  using Order = Flag<ZuCatCollections::Order>;  // true: earliest first
  add(module, "getAssetCountB", getAssetCountB);
  add(module, "catalogIsEmptyB", catalogIsEmptyB);
  auto addView = [&](const char* name, auto function) {
    method(module, name, [=](Library library, std::string_view view, Text albumId, Value filter) {
      return function(*library, view, scope(albumId, filter));
    });
  };
  addView("rootCollectionCountB", rootCollectionCountB);
  addView("rootCollectionHasAnyItemsB", rootCollectionHasAnyItemsB);
  addView("rootCollectionInfoB", rootCollectionInfoB);
  addView("rootCollectionInfoIsEmptyB", rootCollectionInfoIsEmptyB);
  auto addCollection = [&](const char* name, auto function) {
    method(module, name,
           [=](Library library, std::string_view view, Text albumId, std::string_view collectionId,
               Value filter) {
             return function(*library, view, collectionId, scope(albumId, filter));
           });
  };
  addCollection("collectionInfoB", collectionInfoB);
  addCollection("collectionInfoP", collectionInfoP);
  method(module, "globalGridCollectionInfoB",
         [](Library library, Text albumId, Order order, Value filter) {
           return globalGridCollectionInfoB(*library, scope(albumId, filter), order);
         });
  method(module, "globalGridCollectionInfoP", [](Library library, Text albumId, Order order) {
    return globalGridCollectionInfoP(*library, scope(albumId, {}), order);
  });
  auto addAdHoc = [&](const char* name, auto function) {
    method(module, name, [=](Library library, const Table& ids, Text albumId, Order order) {
      return function(*library, ids, scope(albumId, {}), order);
    });
  };
  addAdHoc("adHocCollectionInfoB", adHocCollectionInfoB);
  addAdHoc("adHocCollectionInfoP", adHocCollectionInfoP);
  add(module, "favoritesCollectionInfoB", favoritesCollectionInfoB);
  add(module, "maelstraCollectionInfoB", maelstraCollectionInfoB);
}

void addSelection(Module& module) {
  using namespace ZuCatSelection;
  add(module, "getSelectedPhotosP", getSelectedPhotosP);
  add(module, "selectedPhotosB", selectedPhotosB);
  add(module, "getAllPhotosP", getAllPhotosP);
  add(module, "selectedPhotosCountP", selectedPhotosCountP);
  add(module, "selectedPhotosCountB", selectedPhotosCountB);
  add(module, "hasAnySelectedPhotosB", hasAnySelectedPhotosB);
  add(module, "hasExactlyOneSelectedPhotoB", hasExactlyOneSelectedPhotoB);
  add(module, "selectedPhotoB", selectedPhotoB);
  add(module, "setSelectedPhotosP", setSelectedPhotosP);
  add(module, "clearSelectedPhotosP", clearSelectedPhotosP);
  add(module, "toggleSelectedPhotoP", toggleSelectedPhotoP);
  method(module, "intersectSelectionWithSourceP",
         [](Library library, std::string_view view, Text albumId, Text collectionId, Value filter) {
           return intersectSelectionWithSourceP(*library, view, collectionId,
                                                scope(albumId, filter));
         });
}

void addAlbums(Module& module) {
  using namespace ZuCatAlbums;
  add(module, "createAlbumP", createAlbumP);
  add(module, "renameAlbumP", renameAlbumP);
  add(module, "touchAlbumP", touchAlbumP);
  add(module, "deleteAlbumP", deleteAlbumP);
  add(module, "addAssetsToAlbumP", addAssetsToAlbumP);
  add(module, "removeAssetsFromAlbumP", removeAssetsFromAlbumP);
  add(module, "albumsDateSortedB", albumsDateSortedB);
  add(module, "albumsCaptureDateSortedB", albumsCaptureDateSortedB);
  add(module, "albumsP", albumsP);
  add(module, "smartAlbumsB", smartAlbumsB);
  add(module, "getAlbumNameB", getAlbumNameB);
  add(module, "albumNameForIdB", albumNameForIdB);
  add(module, "albumNameForIdP", albumNameForIdP);
  add(module, "isValidAlbumP", isValidAlbumP);
  add(module, "isValidAlbumB", isValidAlbumB);
  add(module, "albumCoverImageB", albumCoverImageB);
  add(module, "setAlbumCoverImageP", setAlbumCoverImageP);
  using namespace ZuCatAlbumSharing;
  add(module, "inviteUsersToAlbumP", inviteUsersToAlbumP);
  add(module, "removeUsersFromAlbumP", removeUsersFromAlbumP);
  add(module, "setRequireLoginForAlbumP", setRequireLoginForAlbumP);
  add(module, "setAllowDownloadsForAlbumP", setAllowDownloadsForAlbumP);
  add(module, "getRequireLoginForAlbumB", getRequireLoginForAlbumB);
  add(module, "getAllowDownloadsForAlbumB", getAllowDownloadsForAlbumB);
  add(module, "getAllowDownloadsForAlbumP", getAllowDownloadsForAlbumP);
}

void addSharing(Module& module) {
  using namespace ZuCatSharing;
  add(module, "shareAssetP", shareAssetP);
  add(module, "shareAlbumP", shareAlbumP);
  add(module, "unshareAssetP", unshareAssetP);
  add(module, "unshareAlbumP", unshareAlbumP);
  add(module, "createSharedAssetUrlP", createSharedAssetUrlP);
  add(module, "createSharedAlbumUrlP", createSharedAlbumUrlP);
  add(module, "unshareAssetAndWaitP", unshareAssetAndWaitP);
  add(module, "unshareAlbumAndWaitP", unshareAlbumAndWaitP);
  add(module, "isAssetSharedB", isAssetSharedB);
  add(module, "isAlbumSharedB", isAlbumSharedB);
  add(module, "isAssetSharedP", isAssetSharedP);
  add(module, "isAlbumSharedP", isAlbumSharedP);
  add(module, "sharedAssetUrlB", sharedAssetUrlB);
  add(module, "sharedAlbumUrlB", sharedAlbumUrlB);
  add(module, "sharedAssetUrlP", sharedAssetUrlP);
  add(module, "sharedAlbumUrlP", sharedAlbumUrlP);
}

void addPeople(Module& module) {
  using namespace ZuCatUsers;
  add(module, "catalogUsersB", catalogUsersB);
  add(module, "catalogUsersP", catalogUsersP);
  add(module, "catalogInfoP", catalogInfoP);
  add(module, "catalogOwnerIdP", catalogOwnerIdP);
  add(module, "catalogOwnerIdB", catalogOwnerIdB);
  add(module, "inviteUsersP", inviteUsersP);
  add(module, "inviteUserP", inviteUserP);
  add(module, "removeUserP", removeUserP);
  add(module, "removeUserP_knownNonOwner", removeUserP_knownNonOwner);
  add(module, "renameCatalogP", renameCatalogP);
  add(module, "copyAssetToCatalogP", copyAssetToCatalogP);
  using namespace ZuCatComments;
  using Sources = std::optional<Table>;
  auto sourcesOf = [](const Sources& given) {
    ZuCatComments::Sources sources;
    for (const Value& source : given.value_or(Table::list({"all"})).items())
      sources.push_back(source.toText());
    return sources;
  };
  add(module, "addCommentP", addCommentP);
  add(module, "deleteCommentP", deleteCommentP);
  add(module, "getCommentsOnAlbumAssetB", getCommentsOnAlbumAssetB);
  method(module, "getNumCommentsOnAssetB",
         [=](Library library, std::string_view assetId, Sources sources) {
           return getNumCommentsOnAssetB(*library, assetId, sourcesOf(sources));
         });
  method(module, "getCommentsOnAssetB",
         [=](Library library, std::string_view assetId, Sources sources) {
           return getCommentsOnAssetB(*library, assetId, sourcesOf(sources));
         });
  using namespace ZuCatActivity;
  method(module, "activityB", [](Library library, std::optional<int> limit) {
    return limit ? activityB(*library, *limit) : activityB(*library);
  });
  add(module, "setActivityBookmarkP", setActivityBookmarkP);
  add(module, "activityBookmarkB", activityBookmarkB);
}

void addPhotos(Module& module) {
  using namespace ZuCatPhotoInfo;
  add(module, "photoInfoB", photoInfoB);
  add(module, "photoInfoP", photoInfoP);
  add(module, "canDevelopP", canDevelopP);
  using namespace ZuCatCaptions;
  add(module, "setAssetCaptionP", setAssetCaptionP);
  add(module, "removeAssetCaptionP", removeAssetCaptionP);
  add(module, "getAssetCaptionP", getAssetCaptionP);
  add(module, "getAssetCaptionB", getAssetCaptionB);
  add(module, "abuseReportingUrlP", ZuCatAbuse::abuseReportingUrlP);
  using namespace ZuCatFavorites;
  add(module, "countFavoritesB", countFavoritesB);
  add(module, "favoritedByB", favoritedByB);
  add(module, "isMyFavoriteB", isMyFavoriteB);
  add(module, "toggleMyFavorite", toggleMyFavorite);
  add(module, "setMyFavoriteP", setMyFavoriteP);
  add(module, "myFlagStatusB", myFlagStatusB);
  add(module, "setMyFlagP", setMyFlagP);
  using namespace ZuCatEvents;
  add(module, "attachEventToPhotosP", attachEventToPhotosP);
  add(module, "removeEventFromPhotosP", removeEventFromPhotosP);
  add(module, "renameEventP", renameEventP);
  method(module, "nearbyEventsP",
         [](Library library, std::string_view collectionId, Text albumId,
            std::optional<size_t> limit) {
           return limit ? nearbyEventsP(*library, collectionId, albumId, *limit)
                        : nearbyEventsP(*library, collectionId, albumId);
         });
  using namespace ZuCatDateCorrection;
  add(module, "correctCaptureDateP", correctCaptureDateP);
  add(module, "correctCaptureDateForTrackP", correctCaptureDateForTrackP);
  using namespace ZuCatDeletion;
  add(module, "deletePhotoP", deletePhotoP);
  add(module, "deletePhotosP", deletePhotosP);
  add(module, "canDeletePhotoP", canDeletePhotoP);
  method(module, "canDeletePhotosP",
         [](Library library, const Table& photoIds, std::optional<size_t> limit) {
           return limit ? canDeletePhotosP(*library, photoIds, *limit)
                        : canDeletePhotosP(*library, photoIds);
         });
  method(module, "canDeleteSelectedPhotosB", [](Library library, std::optional<size_t> limit) {
    return limit ? canDeleteSelectedPhotosB(*library, *limit) : canDeleteSelectedPhotosB(*library);
  });
  // Copies into one album of the photo, or into all of its albums.
  method(module, "copyPhotoP",
         [](Library library, std::string photoId, Text albumId, std::optional<bool> intoAllAlbums) {
           const std::string album = intoAllAlbums.value_or(false) ? "" : albumId.text;
           return ZuCatCopying::copyPhotoP(*library, photoId, {album});
         });
}

/// Converts a record that a script has made. Raises an Error if a field is wrong.
ZuCatExports::Export exportOf(const Table& record) {
  const Table kinds{{"photoId", "string"},
                    {"serviceId", "string"},
                    {"serviceName", "string"},
                    {"remoteId", "string"},
                    {"url", "string"},
                    {"userId", "string"},
                    {"sha256", "string"},
                    {"exportedAtTime", "string"},
                    {"userOrientation", "number"},
                    {"developSettingsDigest", "table"}};
  for (auto [key, value] : record) {
    const Value& kind = kinds[key];
    if (kind.isAbsent())
      throw Error("ZuCatalogService:recordExportP: unacceptable key " + key.toText());
    if (kind != value.kindName())
      throw Error("ZuCatalogService:recordExportP: " + key.toText() + " should be a " +
                  kind.toText());
  }
  auto text = [&](const char* key) {
    return record[key].isText() ? std::optional(record[key].toText()) : std::nullopt;
  };
  using Orientation = Parameter<std::optional<double>>;
  using Digest = Parameter<std::optional<Table>>;
  return {.photoId = text("photoId").value_or(""),
          .serviceId = text("serviceId").value_or(""),
          .serviceName = text("serviceName").value_or(""),
          .remoteId = text("remoteId"),
          .url = text("url"),
          .userId = text("userId"),
          .sha256 = text("sha256"),
          .exportedAtTime = text("exportedAtTime"),
          .userOrientation = Orientation::read(record["userOrientation"]),
          .developSettingsDigest = Digest::read(record["developSettingsDigest"])};
}

ZuCatImport::NewPhoto photoOf(const Table& record) {
  auto text = [&](const char* key) { return record[key].textOrEmpty(); };
  auto blob = [&](const char* key) { return Ref<DataBlob>(record[key].as<DataBlob>()); };
  return {.imageInfo = record["imageInfo"].tableOrEmpty(),
          .thumbData = blob("thumbData"),
          .previewData = blob("previewData"),
          .thumbnail2xData = blob("thumbnail2xData"),
          .proxyData = blob("proxyData"),
          .originalData = blob("originalData"),
          .originalPath = text("originalPath"),
          .alreadyCopiedPath = text("alreadyCopiedPath"),
          .isAutoImported = record["isAutoImported"].isTrue()};
}

void addImportAndExport(Module& module) {
  using namespace ZuCatImport;
  method(module, "addPhotoP",
         [](Library library, const Table& photo) { return addPhotoP(*library, photoOf(photo)); });
  add(module, "getImportDeviceForPhotoP", getImportDeviceForPhotoP);
  add(module, "getImportedByForPhotoP", getImportedByForPhotoP);
  add(module, "hasPhotoBySha256P", hasPhotoBySha256P);
  add(module, "hasPhotoByLocalUrlP", hasPhotoByLocalUrlP);
  add(module, "hasAutoImportedPhotoWithSha256P", hasAutoImportedPhotoWithSha256P);
  add(module, "hasAutoImportedPhotoAtUrlP", hasAutoImportedPhotoAtUrlP);
  add(module, "recordAutoImportUrl", recordAutoImportUrl);
  add(module, "recordAutoImportSha256", recordAutoImportSha256);
  method(module, "recordExportP", [](Library library, const Table& record) {
    return ZuCatExports::recordExportP(*library, exportOf(record));
  });
}

void addFiles(Module& module) {
  using PhotoFiles::Where;
  auto where = [](std::optional<bool> localOnly) {
    return localOnly.value_or(false) ? Where::onDevice : Where::anywhere;
  };
  auto addAvailable = [&](const char* name, auto function) {
    method(module, name, [=](Library library, Text photoId, std::optional<bool> localOnly) {
      return function(*library, photoId, where(localOnly));
    });
  };
  // Returns a promise of the file's path, and the progress.
  auto addPath = [&](const char* name, auto function) {
    method(module, name, [=](Library library, Text photoId, std::optional<bool> localOnly) {
      const PhotoFiles::RequestedFile file = function(*library, photoId, where(localOnly));
      return Values{file.pathP, file.progressB};
    });
  };
  addAvailable("proxyAvailableP", ZuCatProxies::proxyAvailableP);
  addAvailable("originalAvailableP", ZuCatOriginals::originalAvailableP);
  addPath("proxyDataPathP", ZuCatProxies::proxyDataPathP);
  addPath("originalDataPathP", ZuCatOriginals::originalDataPathP);
  add(module, "requestZuGenerateProxyP", ZuCatProxies::requestZuGenerateProxyP);
  add(module, "originalDataP", ZuCatOriginals::originalDataP);
  method(module, "encodedPreviewP", [](Library library, std::string_view photoId) {
    return HxZuRenditionServer::of(*library).encodedPreviewP(photoId);
  });
}

}  // namespace

void ToolsModules::addLibraryTo(ModuleRegistry& registry) {
  registry.add("ZuCatalogService", [](Module& module) {
    for (auto part : {addItself, addSync, addCollections, addSelection, addAlbums, addSharing,
                      addPeople, addPhotos, addImportAndExport, addFiles})
      part(module);
  });
}

}  // namespace talvo
