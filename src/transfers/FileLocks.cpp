/*
 * Keeps the ids of the lock holders for each path and a set of claimed paths; a lock and a claim
 * exclude each other because each looks into the other's container first.
 */
#include "transfers/FileLocks.h"

#include "core/LkLogging.h"
#include "util/LkFileUtils.h"

namespace talvo {

namespace {
Log& log() { return LkLogging::log("HxZuPurgeAgent :: filePath lock"); }
}  // namespace

bool FileLocks::lock(const std::string& path, std::string_view lockId) {
  if (claims_.contains(path) || !LkFileUtils::exists(path)) {
    log().info("Lock denied for file at path %s (file does not exist)", path);
    return false;
  }
  log().info("Lock granted for file at path %s", path);
  locks_[path].emplace(lockId);
  return true;
}

void FileLocks::unlock(const std::string& path, std::string_view lockId) {
  auto found = locks_.find(path);
  if (found == locks_.end()) return;
  auto& ids = found->second;
  if (auto id = ids.find(lockId); id != ids.end()) {
    log().info("Lock released for file at path %s", path);
    ids.erase(id);
  }
  // An entry without ids has to go, since claim() takes the mere presence of a path as a lock.
  if (ids.empty()) locks_.erase(found);
}

std::shared_ptr<void> FileLocks::claim(const std::string& path) {
  if (locks_.contains(path) || !claims_.insert(path).second) return nullptr;
  // The pointer doesn't own this object: its deleter only ends the claim, once the last copy is
  // gone.
  return std::shared_ptr<void>(this, [this, path](void*) { claims_.erase(path); });
}

}  // namespace talvo
