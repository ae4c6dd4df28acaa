#pragma once

// Keeps an original where it is while somebody reads it: neither is it purged, nor moved to where
// it may be.
//
//   auto lock = make<HxZuFileLock>(*catalog, path);
//   lock->lockedFilePathP()->mapDataP([](std::string path) { ... })->observeP(
//       [lock](const Outcome&) { lock->close(); });
//
// Any thread may hold one; several can lock the same file. One that was dropped unclosed is
// released a moment later.

#include "catalog/ZuCatalogService.h"

namespace talvo {

class HxZuFileLock final : public Closeable {
 public:
  HxZuFileLock(const Catalog& catalog, std::string_view path);

  /// The path, once it is locked; ("error", "File no longer exists").
  Promise<std::string> lockedFilePathP() const;

  std::string_view className() const noexcept override { return "HxZuFileLock"; }

 protected:
  void onClose() override;

 private:
  const std::string catalogId_;
  const std::string path_;
  const std::string id_;
  const Promise<bool> locked_;
};

}  // namespace talvo
