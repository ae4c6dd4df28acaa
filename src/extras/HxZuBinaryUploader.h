#pragma once

// Sends the binaries that the service lacks, for a catalog in the slot store:
// transfers/slots/HxZuBinaryUploadUtils.h says which. The creator supplies the bytes.
//
//   auto uploader = make<HxZuBinaryUploader>(HxZuBinaryUploader::Arguments{
//       .catalog = catalog, .docStore = store, .indexStore = index, .binaryProvider = provider});
//
// The asset gets a mark for a binary that the provider doesn't have, or that the service won't
// take; these aren't tried again. Nothing else is noted on the device: a binary counts as sent once
// its link comes back from the service, which is for the sync to bring.

#include "accounts/ServiceAnswer.h"
#include "docstore/slots/HxDocStore.h"
#include "extras/HxQueryDrivenWorkQueueScheduler.h"
#include "extras/RowsToTry.h"
#include "reactive/LkWeakEventTable.h"
#include "transfers/slots/HxZuCatalog.h"

namespace talvo {

class BinaryProvider : public Object {
 public:
  /// A text or a data blob, absent when there is none; and its media type, unless that goes without
  /// saying.
  using Binary = Promise<Value, std::optional<std::string>>;
  virtual Binary getRenditionP(const Table& asset, std::string_view type) = 0;
  virtual Binary getProxyP(const Table& asset, std::string_view size) = 0;
  virtual Binary getMasterP(const Table& asset) = 0;
  std::string_view className() const noexcept override { return "BinaryProvider"; }
};

class HxZuBinaryUploader final : public Closeable {
 public:
  enum class Order : uint8_t {
    renditionsFirst,  ///< the smallest binary of each photo, then the next one of each
    photosFirst,      ///< all of one photo, the oldest first
  };
  struct Arguments {
    HxZuCatalog catalog;
    Ref<HxDocStore> docStore;
    /// With the table `missingRenditionsOnZu`. The uploader closes with it.
    Ref<HxIndexStore> indexStore;
    Ref<BinaryProvider> binaryProvider;
    /// Begins at once; without an order somebody calls `startUploading`.
    std::optional<Order> uploadSequence = Order::renditionsFirst;
  };
  explicit HxZuBinaryUploader(Arguments arguments);

  /// Once begun, the order stays.
  void startUploading(Order order = Order::renditionsFirst);
  /// Sends "rendition", "proxy" or "master" now, whatever the table says, and whoever waits.
  Running<void> uploadOneBinaryP(std::string_view assetId, std::string_view binaryType,
                                 std::string_view renditionType = "");
  /// Whether anything of the asset is being sent.
  Behavior<bool> currentlyUploadingBinariesForAssetB(std::string_view assetId);

  /// Also in every diagnostic log.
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
  Promise<void> judgeP(const Item& item, const std::string& path, const ServiceAnswer& answer);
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
