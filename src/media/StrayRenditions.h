#pragma once

// Deletes entries of a catalog's data cache that belong to no photo. Renditions are stored before
// their photo, so an entry is deleted only after it has belonged to no photo for 40 seconds. Also
// reports to the log which renditions the data cache has lost.

#include <map>
#include <set>

#include "indexstore/HxIndexStore.h"
#include "runtime/cache/LkDataCache.h"

namespace talvo {

class StrayRenditions final : public Closeable {
 public:
  StrayRenditions(const Ref<LkDataCache>& cache, const Ref<HxIndexStore>& index)
      : cache_(cache), index_(index) {}
  std::string_view className() const noexcept override { return "StrayRenditions"; }

  /// Compares some entries of the data cache with the photos. The next call continues with the
  /// entries after them, and finally begins again.
  Promise<void> removeP();

 private:
  /// Deletes those of the entries that have been unreferenced for long enough.
  void removeOld(const std::set<std::string>& unreferenced);
  void reportIfMissing(const std::string& md5, const std::string& photoId);

  const Ref<LkDataCache> cache_;
  const Ref<HxIndexStore> index_;
  std::optional<std::string> comparedUpTo_;          // the key after which the next call continues
  std::map<std::string, double> unreferencedSince_;  // times of HxTimer, by key
  std::set<std::string> knownMissing_;
};

}  // namespace talvo
