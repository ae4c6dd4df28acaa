#include "docstore/DocStoreKind.h"

#include <optional>

#include "platform/HxSQLiteDatabase.h"
#include "util/LkFileUtils.h"

namespace talvo {

namespace {

/// Returns which kind of store a database belongs to; std::nullopt if it has no documents.
std::optional<DocStoreKind> kindOf(HxSQLiteDatabase& database) {
  auto find = database.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?");
  auto has = [&](const char* table) {
    find.bind(table);
    bool found = find.step();
    find.reset();
    return found;
  };
  if (has("bodyContent")) return DocStoreKind::slots;
  if (has("localState")) return DocStoreKind::overlay;
  return std::nullopt;
}

bool isEmpty(HxSQLiteDatabase& database) {
  return !database.prepare("SELECT 1 FROM sqlite_master").step();
}

std::string inactivePath(DocStoreKind kind, const std::string& path) {
  return path + (kind == DocStoreKind::slots ? "-HxDocStore" : "-ZuDocStore");
}

}  // namespace

void prepareDocStorePath(DocStoreKind kind, const std::string& path) {
  if (LkFileUtils::exists(path)) {
    HxSQLiteDatabase database(path);
    database.useAlone();
    std::optional<DocStoreKind> found = kindOf(database);
    if (found == kind || (!found && !isEmpty(database))) return;
    // Moves the write-ahead log into the database file, so that renaming this one file moves
    // everything.
    database.exec("PRAGMA journal_mode = DELETE");
    database.close();
    if (found) {
      LkFileUtils::move(path, inactivePath(*found, path)).valuesOrThrow();
    } else {
      // An empty database is left over from a store that couldn't be created, as on a full disk.
      LkFileUtils::remove(path).valuesOrThrow();
    }
  }
  std::string own = inactivePath(kind, path);
  if (LkFileUtils::exists(own)) LkFileUtils::move(own, path).valuesOrThrow();
}

}  // namespace talvo
