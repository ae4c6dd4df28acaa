#include "models/ImportUnknownOriginals.h"

#include <set>

#include "docstore/overlay/OverlayDatabase.h"
#include "import/ImportMessages.h"
#include "models/TalZuImportService.h"
#include "util/LkFileUtils.h"

namespace talvo {

void importUnknownOriginals(const Ref<Catalog>& catalog) {
  struct Watched {
    bool isDone = false;
  };
  if (std::exchange(catalog->state<Watched>().isDone, true)) return;
  auto originals = catalog->docStore().localStateB(OverlayDatabase::kUnknownOriginals);
  originals->onDataB([catalog = catalog.get()](const Value& found) {
    if (!found.isTable()) return;
    auto end = [catalog] {
      catalog->docStore().setLocalStateP(OverlayDatabase::kUnknownOriginals, false);
    };
    // Those that an earlier import has finished are gone.
    Table paths;
    for (const Value& path : found.table().items())
      if (LkFileUtils::exists(path.toText())) paths.append(path);
    if (paths.empty()) return end();
    HxWorkerThread& worker = TalZuImportService::importWorker();
    worker
        .requestP(ImportMessages::importFilesAndFolders(catalog->getCatalogId(),
                                                        catalog->zuUserId(), paths, {}))
        ->runUntilDone();
    std::set<std::string> left;
    for (const Value& path : paths.items()) left.insert(path.toText());
    const Event reports = worker.requestE(ImportMessages::getStatusCallback());
    reports->onDataE([=, hasEnded = false](const std::string& status, const Value& path,
                                           const Value& counts) mutable {
      // The new photo has a copy. There may be no room for two of each original.
      if (status == "imported" && left.erase(path.toText()) > 0)
        (void)LkFileUtils::remove(path.toText());
      if (hasEnded || (status != "complete" && status != "canceled")) return;
      hasEnded = true;
      // A full disk cancels the import, too. Then the next start tries again, and also if photos
      // couldn't be read for lack of memory.
      if (status == "complete" && counts.table()["repeatable"] == 0) end();
    });
    catalog->addCloseAction([reports] { reports->close(); });
  });
  catalog->addCloseAction([=] { originals->close(); });
}

}  // namespace talvo
