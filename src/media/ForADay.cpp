/*
 * Creates the folder if needed and clears out old files on each call, so they stay until somebody
 * asks for the folder again.
 */
#include "media/ForADay.h"

#include "util/LkDate.h"
#include "util/LkDirectoryEnumerator.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {

Outcome folderForADay(const char* name) {
  constexpr double kDay = 24 * 60 * 60;
  const std::string folder = LkPathUtils::child(LkPathUtils::getStandardFilePath("caches"), name);
  if (Outcome made = LkFileUtils::mkdir(folder); !made.isData()) return made;
  // Age counts from the last modification. A file that can't be examined or removed is skipped,
  // and the call still succeeds.
  for (LkDirectoryEnumerator files(folder); auto path = files.nextFile();)
    if (auto file = LkFileUtils::fileAttributesAtPath(*path);
        file && file->fileModificationDate < LkDate::timeNow() - kDay)
      (void)LkFileUtils::remove(*path);
  return Outcome::data(folder);
}

}  // namespace talvo
