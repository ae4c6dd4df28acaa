#pragma once

// One request for an import, as ImportQueue.h keeps it. It is done when all of its items are, and
// ends before that when the service refuses its user the catalog or wants a newer app, when the
// user signs out, or when it is canceled: items that still wait are passed over then.

#include "catalog/ZuCatalogService.h"
#include "import/LkImportStats.h"

namespace talvo {

class LkImportHandler final : public Closeable {
 public:
  /// Raises an Error unless the user is signed in.
  LkImportHandler(const std::string& catalogId, const std::string& userId, bool isAutomatic,
                  std::shared_ptr<LkImportStats::Run> run);

  Catalog& catalog() const noexcept { return *catalog_; }
  bool isAutomatic() const noexcept { return isAutomatic_; }
  const std::shared_ptr<LkImportStats::Run>& run() const noexcept { return run_; }

  void addOne() noexcept { total_++; }
  /// An item in work goes to its end: until then the catalog stays open, also when this closes.
  void beginOne() noexcept { isInWork_ = true; }
  void finishedOneImport();
  /// No item comes any more.
  void markAllQueued();
  bool isEmpty() const noexcept { return total_ == 0; }

  /// ("data", true) when it has closed.
  Promise<bool> requestP() const { return request_; }

  std::string_view className() const noexcept override { return "LkImportHandler"; }

 protected:
  void onClose() override;

 private:
  void closeIfDone();

  const Ref<ZuCatalogService> catalog_;
  const bool isAutomatic_;
  const std::shared_ptr<LkImportStats::Run> run_;
  AnyBehavior access_;
  Behavior<bool> isCurrentUser_;
  size_t total_ = 0;
  size_t processed_ = 0;
  bool isInWork_ = false;
  bool areAllQueued_ = false;
  Ref<LkPromiseResolver> resolver_;
  Promise<bool> request_;
};

}  // namespace talvo
