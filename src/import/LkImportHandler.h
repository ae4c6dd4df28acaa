#pragma once

// One import request in ImportQueue.h. It closes when all of its items have been processed. It
// closes early, and skips the remaining items, when it's canceled, when the user signs out or loses
// access to the catalog, or when the service demands a newer version of the app.

#include "catalog/ZuCatalogService.h"
#include "import/LkImportStats.h"

namespace talvo {

class LkImportHandler final : public Closeable {
 public:
  /// What the request imports.
  enum class Kind : uint8_t {
    selected,   ///< files and photos that the user has selected
    automatic,  ///< what is new in the device's photo library
    shot,       ///< a photo that arrives as bytes
    keptShots,  ///< photos that arrived as bytes earlier, and weren't imported then
  };
  /// Raises an Error unless the user is signed in.
  LkImportHandler(const std::string& catalogId, const std::string& userId, Kind kind,
                  std::shared_ptr<LkImportStats::Run> run);

  Catalog& catalog() const noexcept { return *catalog_; }
  Kind kind() const noexcept { return kind_; }
  bool isForShots() const noexcept { return kind_ == Kind::shot || kind_ == Kind::keptShots; }
  /// Whether the app made the request by itself.
  bool isAutomatic() const noexcept { return kind_ == Kind::automatic || kind_ == Kind::keptShots; }
  const std::shared_ptr<LkImportStats::Run>& run() const noexcept { return run_; }

  void addOne() noexcept { total_++; }
  /// Call this when the import of an item begins. The catalog then stays open until
  /// `finishedOneImport`, even if the request closes.
  void beginOne() noexcept { isInWork_ = true; }
  void finishedOneImport();
  /// Call this when all items have been added. The request then closes after the last of them.
  void markAllQueued();
  bool isEmpty() const noexcept { return total_ == 0; }

  /// Resolves with true when the request has closed.
  Promise<bool> requestP() const { return request_; }

  std::string_view className() const noexcept override { return "LkImportHandler"; }

 protected:
  void onClose() override;

 private:
  void closeIfDone();

  const Ref<ZuCatalogService> catalog_;
  const Kind kind_;
  const std::shared_ptr<LkImportStats::Run> run_;
  Behavior<bool, std::optional<std::string>> access_;
  Behavior<bool> isCurrentUser_;
  size_t total_ = 0;
  size_t processed_ = 0;
  bool isInWork_ = false;
  bool areAllQueued_ = false;
  Ref<LkPromiseResolver> resolver_;
  Promise<bool> request_;
};

}  // namespace talvo
