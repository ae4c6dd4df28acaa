#pragma once

// Removes original files that belong to no photo. Such a file is left when the app is killed after
// it has imported or downloaded the file, but before the photo's document contains the path. A file
// in the documents folder is moved to the trash, but only if the catalog has the same original in
// another file of its own; otherwise this may be the only copy. A file in the caches folder is
// deleted: it was just downloaded, or it is the second name of a file that was being moved.
//
// If the catalog's documents were lost (docstore/overlay/OverlayDatabase.h), all of its files are
// strays. Then they are given back to their photos instead, as soon as the sync has brought these.

#include "docstore/overlay/ZuDocStore.h"
#include "indexstore/HxIndexStore.h"

namespace talvo {

class StrayOriginals final : public Object {
 public:
  StrayOriginals(const Ref<ZuDocStore>& documents, const Ref<HxIndexStore>& index)
      : documents_(documents), index_(index) {}
  std::string_view className() const noexcept override { return "StrayOriginals"; }

  /// The first call finds the files. Some of them may belong to an import that is still running,
  /// which stores the file a moment before the photo. Therefore the files are removed by the first
  /// call after five minutes, except those that belong to a photo by then. Later calls do nothing.
  /// After documents were lost, calls only return originals to their photos until that is done.
  Promise<void> removeP();

 private:
  const Ref<ZuDocStore> documents_;
  const Ref<HxIndexStore> index_;
  std::optional<Table> found_;  // paths
  double foundAt_ = 0;
};

}  // namespace talvo
