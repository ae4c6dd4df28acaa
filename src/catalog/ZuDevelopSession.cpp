#include "catalog/ZuDevelopSession.h"

#include "accounts/ZuAccountService.h"
#include "catalog/CatalogDocuments.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "catalog/ZuEpoch.h"
#include "core/LkLogging.h"
#include "core/LkTableUtils.h"
#include "images/ZuReferenceDimension.h"
#include "runtime/cache/LkDataCache.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"
#include "transfers/AssetPicture.h"
#include "util/HxDigest.h"
#include "util/LkDate.h"

namespace talvo {

namespace {

using namespace AssetFields;

/// Records of this thread's latest sessions, for the diagnostic log.
struct SessionRecords final : ModuleState {
  SessionRecords() {
    HxDiagnosticLog::addLogSectionFunc([this]() -> std::optional<LogSection> {
      // The next user of this device must not see them.
      const Value user(ZuAccountService::getCurrentUserId());
      Table sessions;
      for (const Table& record : latest)
        if (record["userId"] == user) sessions.append(record);
      if (sessions.empty()) return std::nullopt;
      return LogSection{"Recent Develop Sessions", "ZuDevelopSession", 1200,
                        Table{{"recentSessions", sessions}}};
    });
  }
  void releaseObjects() override { latest.clear(); }
  std::deque<Table> latest;
};

Table addRecord(const Catalog& catalog, const std::string& photoId) {
  constexpr size_t kMost = 10;
  auto& latest = Universe::current().state<SessionRecords>().latest;
  latest.push_back({{"userId", catalog.zuUserId()},
                    {"catalogId", catalog.getCatalogId()},
                    {"photoId", photoId},
                    {"timeAtEntry", LkDate::timeInIso8601Format()}});
  if (latest.size() > kMost) latest.pop_front();
  return latest.back();
}

Log& log() { return LkLogging::log("ZuDevelopSession"); }

Value orNil(const Value& value) { return value.isTrue() ? value : "(nil)"; }
std::string lengthOf(const DataBlob& data) { return std::to_string(data.view().size()) + " bytes"; }

/// Returns the settings that the editor gets.
Table settingsOf(const Table& photo) {
  const Value& develop = photo["develop"];
  auto text = [&](const char* key) { return LkTableUtils::derefOpt(develop, key).textOrEmpty(); };
  return {{"xmpSingleBlock", text("TEMP_XMP")},
          {"xmpBase", text("xmpBase")},
          {"xmpLook", text("xmpLook")},
          {"userOrientation", LkTableUtils::derefOpt(develop, "userOrientation")}};
}

bool haveSameSettings(const Table& a, const Table& b) {
  auto comparable = [](const Table& settings) {
    Table copy = settings.copy();
    if (copy["userOrientation"].isAbsent()) copy.set("userOrientation", 1);
    return copy;
  };
  return LkTableUtils::deepEquals(comparable(a), comparable(b));
}

/// A rendition that is saved with the new settings.
struct NewRendition {
  const AssetPicture& picture;
  Ref<DataBlob> data;
  std::string md5 = HxDigest::digest(data->view(), "MD5").hex;
};

/// Returns what the diagnostic log shows of new settings.
Table recordOf(const ZuDevelopSession::NewSettings& settings) {
  return {{"newBaseSettings", settings.xmpBase},
          {"newLookSettings", settings.xmpLook},
          {"newUserOrientation", settings.userOrientation},
          {"croppedWidth", orNil(settings.croppedWidth)},
          {"croppedHeight", orNil(settings.croppedHeight)},
          {"negativeIsInadequate", orNil(settings.negativeIsInadequate.has_value())},
          {"newPreview", lengthOf(*settings.preview)},
          {"newThumbnail", lengthOf(*settings.thumbnail)},
          {"newHighDpiThumbnail", lengthOf(*settings.highDpiThumbnail)}};
}

/// Returns a function that notes the outcome of a step in `status`.
auto recorder(Table status, const char* step) {
  return [status, step](const Outcome& outcome) mutable {
    const auto* data = outcome[0].as<DataBlob>();
    status.set(step, std::string(outcome.status()) + " (" +
                         (data ? lengthOf(*data) : outcome[0].toText()) + ") at " +
                         LkDate::timeInIso8601Format());
  };
}

/// Writes a rendition into the cache, and notes the outcome in `status`.
Running<Ref<DataBlob>> writeP(LkDataCache& cache, const NewRendition& rendition, Table status) {
  log().debug("writing %s (MD5 = %s)", rendition.picture.name, rendition.md5);
  if (rendition.data->view().empty())
    log().warn("Develop handed us a %s that is empty", rendition.picture.name);
  return cache.putP(rendition.md5, rendition.data)
      ->observeP(recorder(status, rendition.picture.name));
}

/// Writes the renditions that an edit refers to. Resolves without waiting for the large thumbnail,
/// which can be made again.
Promise<void> writeAllP(LkDataCache& cache, NewRendition preview, NewRendition thumbnail,
                        NewRendition thumbnail2x, Table status) {
  co_await writeP(cache, preview, status);
  co_await writeP(cache, thumbnail, status);
  writeP(cache, thumbnail2x, status);
}

/// Returns the edit of the photo's document that stores the new settings and the records of their
/// renditions.
Table editOf(Catalog& catalog, const ZuDevelopSession::NewSettings& settings,
             std::initializer_list<const NewRendition*> renditions) {
  Table edit{{"develop", Table{{"xmpBase", settings.xmpBase},
                               {"xmpLook", settings.xmpLook},
                               {"userOrientation", settings.userOrientation},
                               {"croppedWidth", settings.croppedWidth},
                               {"croppedHeight", settings.croppedHeight}}}};
  AssetPicture::markLookAsNew(edit);
  std::optional<double> fullWidth = settings.croppedWidth;
  std::optional<double> fullHeight = settings.croppedHeight;
  if (!fullWidth || !fullHeight) {
    auto size = ZuReferenceDimension::getReferenceDimensions(*settings.preview);
    fullWidth = size ? std::optional<double>(size->width) : std::nullopt;
    fullHeight = size ? std::optional<double>(size->height) : std::nullopt;
  }
  const auto epoch = ZuEpoch::currentEpoch(catalog);
  for (const NewRendition* rendition : renditions) {
    const Rendition& fields = rendition->picture.fields;
    rendition->picture.markAsNew(edit);
    fields.md5.set(edit, rendition->md5);
    fields.size.set(edit, static_cast<double>(rendition->data->view().size()));
    if (epoch) fields.epoch.set(edit, *epoch);
    CatalogDocuments::setOrRemove(edit, fields.referenceWidth, fullWidth);
    CatalogDocuments::setOrRemove(edit, fields.referenceHeight, fullHeight);
    fields.zuUpdateRendition.remove(edit);
  }
  if (const auto& wanted = settings.negativeIsInadequate) {
    auto ask = [&](const Rendition& fields, double w, double h) {
      fields.zuUpdateRendition.set(edit, {{"width", w}, {"height", h}});
    };
    ask(thumbnail, wanted->thumbnailWidth, wanted->thumbnailHeight);
    ask(preview, wanted->previewWidth, wanted->previewHeight);
  }
  return edit;
}

Promise<Table> openP(Catalog& catalog, std::string photoId, Table record) {
  log().info("acquiring original develop settings for photo %s", photoId);
  const Outcome photo = co_await settled(ZuCatPhotoInfo::photoInfoP(catalog, photoId));
  log().debug("mapping originalDocValue through to develop settings");
  record.set("docValueStatus", photo.status());
  if (!photo.isData()) {
    record.set("docValueError", photo[0]);
    log().error("FAILED to acquire develop settings for photo %s %s", photoId, photo[0]);
    co_return photo;
  }
  log().info("acquired initial develop settings for photo %s\n\ndocValue = %s", photoId, photo[0]);
  record.set("docValueAtEntry", photo[0]);
  co_return settingsOf(photo[0].table());
}

}  // namespace

ZuDevelopSession::ZuDevelopSession(Catalog& catalog, std::string_view photoId)
    : catalog_(&catalog),
      photoId_(photoId),
      record_(addRecord(catalog, photoId_)),
      settings_(openP(catalog, photoId_, record_)->runUntilDoneP()) {}

Running<void> ZuDevelopSession::cancelP() {
  logDevelopSessionInfo({{"exitStatus", "cancel"}, {"timeAtExit", LkDate::timeInIso8601Format()}});
  return Outcome::data();
}

void ZuDevelopSession::logDevelopSessionInfo(const Table& info) {
  Table record = record_;
  for (auto [key, value] : info) record.set(key, value);
}

Running<void> ZuDevelopSession::saveAndCloseP(const NewSettings& settings) {
  if (!settings.preview) throw Error("ZuDevelopSession:saveAndCloseP: newPreview missing");
  if (!settings.thumbnail) throw Error("ZuDevelopSession:saveAndCloseP: newThumbnail missing");
  if (!settings.highDpiThumbnail)
    throw Error("ZuDevelopSession:saveAndCloseP: newHighDpiThumbnail missing");

  log().debug("New base settings: %s", settings.xmpBase);
  log().debug("New look settings: %s", settings.xmpLook);
  const Table status;
  logDevelopSessionInfo({{"exitStatus", "saveAndClose"},
                         {"timeAtExit", LkDate::timeInIso8601Format()},
                         {"changes", recordOf(settings)},
                         {"saveStatus", status}});

  const NewRendition newPreview{AssetPicture::kPreview, settings.preview};
  const NewRendition newThumbnail{AssetPicture::kThumbnail, settings.thumbnail};
  const NewRendition newThumbnail2x{AssetPicture::kThumbnail2x, settings.highDpiThumbnail};
  const auto written = writeAllP(*catalog_->docStore().dataCache(), newPreview, newThumbnail,
                                 newThumbnail2x, status);
  const Table edit = editOf(*catalog_, settings, {&newPreview, &newThumbnail, &newThumbnail2x});
  return saveP(written, edit)->observeP(recorder(status, "docValue"));
}

Promise<void> ZuDevelopSession::saveP(AnyPromise renditions, Table save) {
  co_await renditions;
  Table edit = save.copy();
  const Table before = co_await settings_;
  const Table photo = co_await ZuCatPhotoInfo::photoInfoP(*catalog_, photoId_);
  const Table now = settingsOf(photo);
  // The settings are now two texts. Removes the single text that the service may have sent.
  if (!LkTableUtils::derefOpt(photo, "develop", "TEMP_XMP").isAbsent()) tempXmp.set(edit, "");
  Table record = record_;
  record.set("docValueAtSave", photo);
  if (haveSameSettings(before, now)) {
    log().debug("NOT flagging: \n\noriginal = %s\n\ncurrent = %s", before, now);
  } else {
    log().error("flagging conflict: \n\noriginal = %s\n\ncurrent = %s", before, now);
    record.set("generatingConflict", true);
    Document::conflict.set(edit, {{"changedAtTime", photo["changedAtTime"]},
                                  {"changedOnDevice", photo["changedOnDevice"]},
                                  {"develop", photo["develop"]}});
  }
  record.set("overlay", edit);
  log().debug("writing new overlay %s", edit);
  Table write = CatalogDocuments::editOf(Document::kAsset, photoId_, edit);
  write.set("addRevTimestamp", true);
  // If a sync brings other settings at this moment, there is a conflict, too. Then this write is
  // refused, and saving starts again.
  const char* fromService = "_serverProvidedMetadata";
  write.set("onlyWhile", Table{{"field", fromService}, {"value", photo[fromService]}});
  co_await catalog_->docStore().applyOverlayToDocumentP(write);
  const Table after = co_await ZuCatPhotoInfo::photoInfoP(*catalog_, photoId_);
  if (!LkTableUtils::deepEquals(after[fromService], photo[fromService]) &&
      !haveSameSettings(settingsOf(after), settingsOf(edit)))
    co_await saveP(renditions, save);
}

Promise<bool> ZuDevelopSession::wantsProxyP(Catalog& catalog, std::string_view photoId) {
  return ZuCatPhotoInfo::photoInfoP(catalog, photoId)->mapDataP([](Table photo) {
    constexpr double kProxySize = 2048;
    auto either = [&](const Field<double>& cropped, const Field<double>& whole) {
      if (auto size = cropped.in(photo)) return *size;
      return whole.in(photo).value_or(0);
    };
    return either(croppedWidth, width) >= kProxySize || either(croppedHeight, height) >= kProxySize;
  });
}

}  // namespace talvo
