#pragma once

// Frees the disk space of a catalog's files that the service has, too. If the user wants to keep
// all originals on this device, only previews are deleted. An original that is locked
// (HxZuFileLock.h) is neither deleted nor moved.

#include <set>

#include "docstore/overlay/ZuDocStore.h"
#include "indexstore/HxIndexStore.h"
#include "media/OriginalFiles.h"

namespace talvo {

class PurgeableFiles final : public Object {
 public:
  PurgeableFiles(const Ref<ZuDocStore>& documents, const Ref<HxIndexStore>& index)
      : documents_(documents), index_(index), cache_(documents->dataCache()) {}
  std::string_view className() const noexcept override { return "PurgeableFiles"; }

  /// If less disk space is free than HxZuPurgeSettings::purgeThreshold, deletes up to 10 of the
  /// least recently used previews and originals. With `all`, deletes up to 100 files, however much
  /// is free.
  ///
  /// Resolves with the number of files that it has tried to delete, which is 0 if all are locked.
  /// Resolves with std::nullopt if there was nothing to delete. Fails if it couldn't delete any
  /// file that it has tried. With `all`, also fails if only files are left that earlier calls
  /// couldn't delete.
  Promise<std::optional<int64_t>> purgeP(bool all);
  /// Moves up to 10 photos' originals to the caches folder, where they may be purged. Those that
  /// were imported again are moved only once the service has confirmed that it has them. Does
  /// nothing if the user wants to keep all originals.
  Promise<void> moveToCachesP();

 private:
  /// Asks the service which originals among the victims it has, and stores their paths in
  /// `confirmed_`.
  Promise<void> confirmP(Rows victims);
  Promise<void> confirmOriginalP(Table original);
  /// Asks the service whether it has the photo's original now.
  Promise<bool> isConfirmedP(Table photo, const OriginalKind* original);
  Promise<std::optional<int64_t>> purgeVictimsP(Rows victims, double spaceNeeded);
  /// Deletes one rendition or original. `key` is its key in the data cache, or the original's path.
  /// Resolves with false if the file has to stay, because its photo has changed.
  Promise<bool> purgeFileP(std::string photoId, std::string renditionName, std::string key);
  Promise<void> moveToCachesP(std::string photoId, const OriginalKind* kind);

  const Ref<ZuDocStore> documents_;
  const Ref<HxIndexStore> index_;
  const Ref<LkDataCache> cache_;
  // Paths of the originals that the service has confirmed during this call of `purgeP`.
  std::set<std::string> confirmed_;
  double confirmedAt_ = 0;  // when the first of them was asked for
  // Ids of photos whose files couldn't be deleted or moved. They are tried again after all others.
  Table stuck_;
  Table unmovable_;
};

}  // namespace talvo
