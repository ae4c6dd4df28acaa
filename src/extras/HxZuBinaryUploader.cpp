#include "extras/HxZuBinaryUploader.h"

#include "documents/AssetFields.h"
#include "transfers/ZuCentralUploadUtils.h"
#include "util/LkDate.h"

namespace talvo {

namespace {

constexpr int kRows = 20;  // that the query returns
constexpr int kTasks = 3;
constexpr double kBlackout = 60;  // seconds
constexpr size_t kErrors = 10;

constexpr const char* kRenditionsFirst =
    "SELECT docId, binaryType, renditionType FROM missingRenditionsOnZu "
    "ORDER BY uploadSequence, captureDate LIMIT ?";
constexpr const char* kPhotosFirst =
    "SELECT docId, binaryType, renditionType FROM missingRenditionsOnZu "
    "ORDER BY captureDate, docId, uploadSequence DESC LIMIT ?";

}  // namespace

HxZuBinaryUploader::HxZuBinaryUploader(Arguments arguments)
    : arguments_(std::move(arguments)), log_(LkLogging::log("HxZuBinaryUploader")) {
  mustClose();
  addAsCloseTargetOf(arguments_.indexStore.get());
  HxDiagnosticLog::addLogProvider(this, [this] { return sendDiagnosticLogData(); });
  if (arguments_.uploadSequence) startUploading(*arguments_.uploadSequence);
}

void HxZuBinaryUploader::startUploading(Order order) {
  if (scheduler_) return;
  rows_ = make<RowsToTry>(*arguments_.indexStore,
                          order == Order::photosFirst ? kPhotosFirst : kRenditionsFirst, kRows);
  scheduler_ = make<HxQueryDrivenWorkQueueScheduler>(
      rows_->rowsB(), kTasks, kBlackout, [this](const Table& row) {
        return uploadP({row[1].toText(), row[2].toText(), row[3].toText()})
            ->observeP([rows = rows_, row](const Outcome& outcome) {
              rows->recordResult(row, outcome.isError());
            });
      });
  addCloseTarget(scheduler_);
  addCloseTarget(rows_);
}

Running<void> HxZuBinaryUploader::uploadOneBinaryP(std::string_view assetId,
                                                   std::string_view binaryType,
                                                   std::string_view renditionType) {
  return uploadP({std::string(assetId), std::string(binaryType), std::string(renditionType)});
}

Behavior<bool> HxZuBinaryUploader::currentlyUploadingBinariesForAssetB(std::string_view assetId) {
  bool existed = false;
  Behavior<bool> isUploading(uploadStatuses_->behaviorB(assetId, &existed));
  if (!existed && uploadsInProgress_.contains(std::string(assetId)))
    uploadStatuses_->postToEvent(assetId, {true});
  return isUploading;
}

Promise<void> HxZuBinaryUploader::uploadP(const Item& item) {
  log_.info("uploadOneP asset = %s, binaryType = %s, renditionType = %s", item.assetId,
            item.binaryType, item.renditionType);
  const Ref self(this);  // who is told that the upload begins may drop the uploader
  begin(item.assetId);
  return sendP(item)->observeP([self, item](const Outcome& outcome) { self->end(item, outcome); });
}

BinaryProvider::Binary HxZuBinaryUploader::bytesP(const Item& item, const Table& asset) const {
  BinaryProvider& provider = *arguments_.binaryProvider;
  if (item.binaryType == "rendition") return provider.getRenditionP(asset, item.renditionType);
  if (item.binaryType == "proxy") return provider.getProxyP(asset, item.renditionType);
  return provider.getMasterP(asset);
}

Promise<void> HxZuBinaryUploader::sendP(Item item) {
  const Table asset = co_await arguments_.docStore->docValueP(item.assetId);
  const auto [bytes, contentType] = co_await bytesP(item, asset);
  if (bytes.isAbsent()) co_return co_await markP(item, "missing", true);
  const auto revision = AssetFields::latestRevisionLink.href.in(asset);
  if (!revision) {
    log_.error("No latest_revision URL in doc value\n\n%s", asset);
    co_await Outcome::error("No latest_revision URL; can not upload");
  }
  using namespace ZuCentralUploadUtils;
  const Binary binary = item.binaryType == "rendition"
                            ? rendition(item.renditionType, contentType.value_or("image/jpeg"))
                        : item.binaryType == "proxy"
                            ? proxy(item.renditionType, contentType.value_or("image/dng"))
                            : master(contentType.value_or("image/jpeg"));
  const std::string path = std::string(*revision) + binary.path;
  log_.debug("Attempting to PUT %s", path);
  const ServiceAnswer answer =
      co_await settled(arguments_.catalog.putP(path, bytes, {.requestHeaders = binary.headers}));
  co_await processResponseP(item, path, answer);
}

Promise<void> HxZuBinaryUploader::processResponseP(const Item& item, const std::string& path,
                                                   const ServiceAnswer& answer) {
  if (answer.httpStatus == 201) return Outcome::data(true);
  log_.error(
      "Got status %s back from Zu\n\nurl we sent data to was:\n\n%s\n\nHTML response body was:\n\n%s\n\n",
      answer.httpStatus, path, answer.message());
  if (answer.isLastingRefusal()) return markP(item, "error", answer.reason());
  return Outcome("error", answer.values());
}

Promise<void> HxZuBinaryUploader::markP(const Item& item, const char* field, const Value& value) {
  Table mark{{field, value}};
  if (item.binaryType == "rendition") {
    mark = {{"renditions", Table{{item.renditionType, mark}}}};
  } else if (item.binaryType == "proxy") {
    mark = {{"proxy", Table{{item.renditionType, mark}}}};
  } else {
    mark = {{"master", mark}};
  }
  return arguments_.docStore
      ->applyOverlayP({{"_id", item.assetId}, {"_slot", "main"}, {"_localOnly", mark}})
      ->mapDataP([](const std::string&) { return Resolved<void>(); });
}

void HxZuBinaryUploader::begin(const std::string& assetId) {
  if (++uploadsInProgress_[assetId] == 1) uploadStatuses_->postToEvent(assetId, {true});
}

void HxZuBinaryUploader::end(const Item& item, const Outcome& outcome) {
  if (--uploadsInProgress_[item.assetId] <= 0) {
    uploadsInProgress_.erase(item.assetId);
    uploadStatuses_->postToEvent(item.assetId, {false});
  }
  Counts& counts = counts_[item.renditionType];
  ++counts.uploads;
  if (outcome.isData()) return;
  ++counts.fails;
  recentErrors_.push_back({{"time", LkDate::timeInIso8601FormatWithTimeZone()},
                           {"id", item.assetId},
                           {"binaryType", item.binaryType},
                           {"renditionType", item.renditionType},
                           {"error", outcome.message()}});
  if (recentErrors_.size() > kErrors) recentErrors_.pop_front();
}

LogSection HxZuBinaryUploader::sendDiagnosticLogData() const {
  Table body = arguments_.catalog.describe();
  Table status;
  for (const auto& [type, counts] : counts_)
    status.set(type, Table{{"nUploads", counts.uploads}, {"nFails", counts.fails}});
  body.set("binaryRenditionStatus", status);
  Table errors;
  for (const Table& error : recentErrors_) errors.append(error);
  body.set("recentErrors", errors);
  return {"Hx Zu Binary Uploader", "HxZuBinaryUploader", 510, body};
}

}  // namespace talvo
