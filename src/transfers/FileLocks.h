#pragma once

// Which originals are in use, as the sync worker knows it. Others ask for locks through
// HxZuFileLock; who wants to remove or move a file claims it first:
//
//   if (auto claim = FileLocks::current().claim(path)) { ... }

#include <map>
#include <memory>
#include <set>

#include "core/Universe.h"

namespace talvo {

class FileLocks final : public ModuleState {
 public:
  static FileLocks& current() { return Universe::current().state<FileLocks>(); }

  /// A file may have many locks. False when it doesn't exist, or is about to go.
  bool lock(const std::string& path, std::string_view lockId);
  void unlock(const std::string& path, std::string_view lockId);

  /// Keeps others from locking the file until it is dropped. Null as long as the file is locked or
  /// claimed.
  std::shared_ptr<void> claim(const std::string& path);

 private:
  std::map<std::string, std::set<std::string, std::less<>>> locks_;  // by path
  std::set<std::string> claims_;
};

}  // namespace talvo
