#include "runtime/cache/LkDataCacheService.h"

#include "core/HxTimer.h"
#include "core/Universe.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {
constexpr double kMemory = 8192;  // KiB, for writer and reader together
}

template <class F>
auto LkDataCacheService::withRecovery(F work) {
  try {
    return work();
  } catch (const HxSQLiteError& error) {
    if (!error.isDamaged()) throw;
    Universe::current().process().print("Begins " + path_ + " anew: " + error.message());
  }
  database_->clear();
  prepare();
  return work();
}

std::string LkDataCacheService::folderOf(std::string path) {
  if (path.starts_with(":memory:") || path.starts_with(":temp:")) return path;
  if (path.find('/') == std::string::npos)
    path = LkPathUtils::child(LkPathUtils::getStandardFilePath("caches"), path);
  LkFileUtils::mkdir(path).valuesOrThrow();
  return path;
}

LkDataCacheService::LkDataCacheService(const std::string& path, double share, Access access)
    : path_(folderOf(path)) {
  if (path_.starts_with(":memory:")) {
    file_ = ":memory:";
  } else if (!path_.starts_with(":temp:")) {
    file_ = LkPathUtils::child(path_, "blobs");
  }
  database_.emplace(file_);
  if (access == Access::alone) database_->useAlone();
  withRecovery([&] {
    database_->exec("PRAGMA cache_size = -" + std::to_string(static_cast<int>(share * kMemory)));
    prepare();
  });
}

int64_t LkDataCacheService::numberOf(std::string_view pragma) {
  auto read = database_->prepare("PRAGMA " + std::string(pragma));
  read.step();
  return read.integer(0);
}

void LkDataCacheService::prepare() {
  // Only set if necessary: SQLite would write this setting each time, which needs disk space.
  constexpr int64_t kIncremental = 2;
  if (numberOf("auto_vacuum") != kIncremental) database_->exec("PRAGMA auto_vacuum = INCREMENTAL");
  database_->exec(
      "PRAGMA journal_mode = WAL;"
      "PRAGMA synchronous = FULL;"
      "CREATE TABLE IF NOT EXISTS blobs( key TEXT PRIMARY KEY NOT NULL, bytes BLOB NOT NULL )");
  fetch_ = database_->prepare("SELECT bytes FROM blobs WHERE key = ?");
}

Ref<DataBlob> LkDataCacheService::fetch(std::string_view key) {
  return withRecovery([&] {
    fetch_->bind(key);
    Ref<DataBlob> found;
    while (fetch_->step()) found = make<DataBlob>(std::string(fetch_->text(0)));
    return found;
  });
}

Table LkDataCacheService::enumerateKeys(std::optional<std::string_view> from) {
  return withRecovery([&] {
    auto read = database_->prepare("SELECT key FROM blobs WHERE key > ? ORDER BY key LIMIT 500");
    read.bind(from.value_or(""));
    Table keys;
    while (read.step()) keys.append(read.text(0));
    return keys;
  });
}

bool LkDataCacheService::store(const Table& blobs) {
  if (blobs.empty()) return true;
  // One statement stores all blobs, so that they only have to be synced to the disk once.
  std::string rows;
  Values values;
  for (auto [key, blob] : blobs) {
    rows += rows.empty() ? "( ?, ? )" : ", ( ?, ? )";
    values.append(Values{key, blob});
  }
  try {
    withRecovery([&] {
      auto insert =
          database_->prepare("INSERT INTO blobs VALUES" + rows + " ON CONFLICT DO NOTHING");
      insert.bindByPosition(values);
      insert.runToCompletion();
    });
    return true;
  } catch (const HxSQLiteError& error) {
    Universe::current().process().print("Can't write to " + path_ + ": " + error.message());
    return false;
  }
}

bool LkDataCacheService::remove(std::string_view key) {
  return withRecovery([&] {
    database_->prepare("DELETE FROM blobs WHERE key = ?").run(key);
    return database_->changes() > 0;
  });
}

void LkDataCacheService::checkpoint() {
  withRecovery([this] { database_->exec("PRAGMA wal_checkpoint( TRUNCATE )"); });
}

/// Shrinks a large store that is nearly empty by copying what is left, which is quick. Incremental
/// vacuuming would take hours, since it gets slower the more pages are free. Returns false if the
/// store isn't nearly empty, or if there is no space for the copy.
bool LkDataCacheService::tryFullVacuum() {
  constexpr int64_t kFewPages = 10000;  // 40 MB
  const int64_t free = numberOf("freelist_count");
  const int64_t used = numberOf("page_count") - free;
  if (used > kFewPages || free < used) return false;
  try {
    database_->exec("VACUUM");
    return true;
  } catch (const HxSQLiteError& error) {
    if (error.isDamaged()) throw;
    return false;  // there is no room for a copy
  }
}

void LkDataCacheService::vacuum() {
  // In a large store each step takes longer, and writers have to wait for it.
  constexpr double kLongest = 1;  // seconds
  const double end = HxTimer::now() + kLongest;
  withRecovery([&] {
    if (tryFullVacuum()) return checkpoint();
    for (int64_t before = -1;;) {
      const int64_t freePages = numberOf("freelist_count");
      if (freePages == 0 || freePages == before || HxTimer::now() > end) return;
      before = freePages;
      database_->exec("PRAGMA incremental_vacuum( 1000 )");
      checkpoint();
    }
  });
}

void LkDataCacheService::haltAndDelete(bool isLast) {
  fetch_.reset();
  database_.reset();
  if (!isLast || path_.starts_with(':')) return;
  for (const char* ending : {"", "-wal", "-shm"}) (void)LkFileUtils::remove(file_ + ending);
  (void)LkFileUtils::remove(path_);
}

}  // namespace talvo
