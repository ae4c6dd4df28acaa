#pragma once

// Uploads the binaries that the service doesn't have, for a catalog in the slot store.
// transfers/slots/HxZuBinaryUploadUtils.h decides which ones. The creator of the uploader supplies
// the bytes.
//
//   auto uploader = make<HxZuBinaryUploader>(HxZuBinaryUploader::Arguments{
//       .catalog = catalog, .docStore = store, .indexStore = index, .binaryProvider = provider});
//
// If the provider doesn't have a binary, or the service refuses it permanently, this is recorded in
// the asset, and the binary isn't tried again. Successful uploads aren't recorded on the device: a
// binary counts as uploaded when the sync has received its link from the service.

#include "accounts/ServiceAnswer.h"
#include "docstore/slots/HxDocStore.h"
#include "extras/HxQueryDrivenWorkQueueScheduler.h"
#include "extras/RowsToTry.h"
#include "reactive/LkWeakEventTable.h"
#include "transfers/slots/HxZuCatalog.h"

namespace talvo {

/// Supplies the bytes that the uploader sends.
class BinaryProvider : public Object {
 public:
  /// Two values. The first is the bytes as a text or a data blob, or absent if there are none. The
  /// second is their media type; if it is missing, "image/dng" is used for a proxy, and
  /// "image/jpeg" for the others.
  using Binary = Promise<Value, std::optional<std::string>>;
  virtual Binary getRenditionP(const Table& asset, std::string_view type) = 0;
  virtual Binary getProxyP(const Table& asset, std::string_view size) = 0;
  virtual Binary getMasterP(const Table& asset) = 0;
  std::string_view className() const noexcept override { return "BinaryProvider"; }
};

class HxZuBinaryUploader final : public Closeable {
 public:
  enum class Order : uint8_t {
    renditionsFirst,  ///< the smallest binary of each photo, then the next larger ones
    photosFirst,      ///< all binaries of the oldest photo, then of the next one
  };
  struct Arguments {
    HxZuCatalog catalog;
    Ref<HxDocStore> docStore;
    /// Needs the table `missingRenditionsOnZu`. The uploader closes with the index.
    Ref<HxIndexStore> indexStore;
    Ref<BinaryProvider> binaryProvider;
    /// The order in which binaries are uploaded, starting immediately. If it is std::nullopt,
    /// uploading starts when `startUploading` is called.
    std::optional<Order> uploadSequence = Order::renditionsFirst;
  };
  explicit HxZuBinaryUploader(Arguments arguments);

  /// Starts to upload. Does nothing if uploading has already started.
  void startUploading(Order order = Order::renditionsFirst);
  /// Uploads one binary immediately, even if the service has it already. `binaryType` is
  /// "rendition", "proxy" or "master". `renditionType` is the rendition's type or the proxy's size.
  Running<void> uploadOneBinaryP(std::string_view assetId, std::string_view binaryType,
                                 std::string_view renditionType = "");
  /// Whether a binary of the asset is being uploaded.
  Behavior<bool> currentlyUploadingBinariesForAssetB(std::string_view assetId);

  /// Returns the uploader's section of the diagnostic log, to which it is added automatically.
  LogSection sendDiagnosticLogData() const;

  std::string_view className() const noexcept override { return "HxZuBinaryUploader"; }

 private:
  struct Item {
    std::string assetId;
    std::string binaryType;
    std::string renditionType;
  };
  struct Counts {
    int uploads = 0;
    int fails = 0;
  };
  Promise<void> uploadP(const Item& item);
  Promise<void> sendP(Item item);
  BinaryProvider::Binary bytesP(const Item& item, const Table& asset) const;
  Promise<void> processResponseP(const Item& item, const std::string& path,
                                 const ServiceAnswer& answer);
  Promise<void> markP(const Item& item, const char* field, const Value& value);
  void begin(const std::string& assetId);
  void end(const Item& item, const Outcome& outcome);

  const Arguments arguments_;
  std::map<std::string, int> uploadsInProgress_;  // by asset
  const Ref<LkWeakEventTable> uploadStatuses_ = LkReactive::makeWeakEventTable({false});
  Ref<RowsToTry> rows_;
  Ref<HxQueryDrivenWorkQueueScheduler> scheduler_;
  std::map<std::string, Counts> counts_;  // by rendition type
  std::deque<Table> recentErrors_;        // the oldest first
  Log& log_;
};

}  // namespace talvo
