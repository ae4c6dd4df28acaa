#include "docstore/overlay/MovedOriginals.h"

#include <optional>

#include "core/LkLogging.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"
#include "util/LkStringUtils.h"
#include "util/brisko.h"

namespace talvo {

namespace {

constexpr const char* kRoots[] = {"spindaraDocuments", "spindaraCaches"};

constexpr const char* kWithPaths = R"(
    SELECT docId, localOverlay FROM documents
    WHERE instr( localOverlay, CAST( ? AS BLOB ) ) > 0)";

struct Move {
  /// `folders` is the result of MovedOriginals::folders before the move.
  Move(std::string_view catalogId, const std::string& folders)
      : folder("/" + std::string(catalogId) + "/Originals/"),
        before(LkStringUtils::split(folders, "\n")) {
    before.resize(std::size(kRoots));
  }
  std::string folder;               // of the catalog's originals, below a root
  std::vector<std::string> before;  // the roots, in the order of kRoots

  /// Returns where a file is now that had this path; std::nullopt if it hasn't moved, or is lost.
  std::optional<std::string> newPathOf(const std::string& path) const {
    for (size_t i = 0; i < std::size(kRoots); i++) {
      if (!path.starts_with(before[i] + folder)) continue;
      std::string now = LkPathUtils::getStandardFilePath(kRoots[i]) + path.substr(before[i].size());
      if (now != path && LkFileUtils::exists(now)) return now;
    }
    return std::nullopt;
  }
  /// Corrects all paths in a table and its sub-tables. Returns whether there were any.
  bool correct(Table& table) const {
    Table corrected = table.copy();
    bool hasMoved = false;
    for (auto [key, value] : table) {
      if (value.isTable()) {
        Table inner = value.table();
        if (!correct(inner)) continue;
        corrected.set(key, inner);
      } else if (auto now = value.isText() ? newPathOf(value.toText()) : std::nullopt) {
        corrected.set(key, *now);
      } else {
        continue;
      }
      hasMoved = true;
    }
    if (hasMoved) table = corrected;
    return hasMoved;
  }
};

}  // namespace

std::string MovedOriginals::folders() {
  std::string all;
  for (const char* root : kRoots) all += LkPathUtils::getStandardFilePath(root) + "\n";
  return all;
}

void MovedOriginals::correct(Table& paths, std::string_view catalogId, const std::string& before) {
  Move(catalogId, before).correct(paths);
}

std::map<std::string, Table> MovedOriginals::findIn(LkDatabase& database,
                                                    std::string_view catalogId,
                                                    const std::string& before) {
  const Move move(catalogId, before);
  std::map<std::string, Table> moved;
  auto read = [&](HxSQLiteStatement& row) {
    while (row.step()) {
      Table overlay;
      try {
        overlay = brisko::decode(row.text(1))[0].table();
      } catch (const Error&) {
        continue;  // whoever reads the document next finds out that it is damaged
      }
      if (move.correct(overlay)) moved.emplace(row.text(0), overlay);
    }
  };
  database.encodeResults(kWithPaths, read, move.folder);
  if (!moved.empty())
    LkLogging::log("ZuDocStoreImp").warn("The originals of %d photos have moved", moved.size());
  return moved;
}

}  // namespace talvo
