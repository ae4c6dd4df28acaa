#pragma once

// Iterates over all files in a folder and in the folders below it. It can only be used once:
//
//   LkRecursiveFilesIterator photos(folder);
//   for (const std::string& path : photos) import(path);
//   for (const auto& [unread, reason] : photos.failures()) report(unread, reason);

#include <iterator>

#include "util/LkDirectoryEnumerator.h"

namespace talvo {

class LkRecursiveFilesIterator : public LkDirectoryEnumerator {
 public:
  using LkDirectoryEnumerator::LkDirectoryEnumerator;

  class Iterator {
   public:
    explicit Iterator(LkDirectoryEnumerator& files) : files_(files) {}
    const std::string& operator*() const { return *path_; }
    void operator++() { path_ = files_.nextFile(); }
    bool operator==(std::default_sentinel_t) const noexcept { return !path_; }

   private:
    LkDirectoryEnumerator& files_;
    std::optional<std::string> path_ = files_.nextFile();
  };
  Iterator begin() { return Iterator(*this); }
  static std::default_sentinel_t end() noexcept { return {}; }
};

}  // namespace talvo
