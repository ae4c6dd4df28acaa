#pragma once

// Locks on originals that are in use, for the sync worker's thread. Others get locks through
// HxZuFileLock. Whoever wants to delete or move a file has to claim it first:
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

  /// Locks a file; it may have many locks. Returns false if the file doesn't exist or is claimed.
  bool lock(const std::string& path, std::string_view lockId);
  void unlock(const std::string& path, std::string_view lockId);

  /// Claims a file: nobody can lock it as long as the returned pointer is held. Returns null if the
  /// file is locked or claimed.
  std::shared_ptr<void> claim(const std::string& path);

 private:
  std::map<std::string, std::set<std::string, std::less<>>> locks_;  // by path
  std::set<std::string> claims_;
};

}  // namespace talvo
