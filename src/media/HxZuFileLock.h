#pragma once

// Locks the file of an original while somebody reads it. A locked file is neither deleted to free
// disk space, nor moved.
//
//   const auto lock = co_await HxZuFileLock::findAndLockP(catalog, findP);
//   const std::string path = co_await lock->lockedFilePathP();
//   ...
//   lock->close();
//
// Any thread may lock a file, and a file may have several locks. A lock that is dropped without
// being closed is released a moment later.

#include "catalog/ZuCatalogService.h"

namespace talvo {

class HxZuFileLock final : public Closeable {
 public:
  HxZuFileLock(const Catalog& catalog, std::string_view path);

  /// Locks the file whose path `findP` resolves with. An original is moved once it is uploaded. If
  /// that happens just now, `findP` is called again. Fails if there is no file.
  static Promise<Ref<HxZuFileLock>> findAndLockP(Catalog& catalog,
                                                 std::function<Promise<Value>()> findP);

  /// Resolves with the path once the file is locked. Fails with "File no longer exists" if there is
  /// no such file, or if it is just being deleted or moved.
  Promise<std::string> lockedFilePathP() const { return locked_; }

  std::string_view className() const noexcept override { return "HxZuFileLock"; }

 protected:
  void onClose() override;

 private:
  const std::string catalogId_;
  const std::string path_;
  const std::string id_;
  const Promise<std::string> locked_;
};

}  // namespace talvo
