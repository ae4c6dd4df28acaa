/*
 * Stores each shot as one file in a folder per library and user, and finds and reads these files
 * again. `keep` writes a table with the bytes and what is known about the shot; `read` turns it
 * back into an ImportItem and adds the path of the file. `keptFor` looks through the folders of
 * the stored libraries but doesn't open the files.
 */
#include "import/CameraShots.h"

#include "catalog/ZuFilePaths.h"
#include "core/HxArguments_uuid.h"
#include "core/Table.h"
#include "docstore/HxZuDocStorePath.h"
#include "platform/Files.h"
#include "util/LkData.h"
#include "util/LkDirectoryEnumerator.h"
#include "util/LkFileUtils.h"
#include "util/LkIdGenerator.h"
#include "util/LkPathUtils.h"
#include "util/brisko.h"

namespace talvo {

namespace {

std::string folderOf(std::string_view catalogId, Uuid userId) {
  return LkPathUtils::child(ZuFilePaths::shotsFolder(catalogId), userId);
}

}  // namespace

Outcome CameraShots::keep(std::string_view catalogId, std::string_view userId,
                          const ImportItem& shot) {
  const std::string folder = folderOf(catalogId, Uuid(userId));
  if (Outcome made = LkFileUtils::mkdir(folder); !made.isData()) return made;
  // A shot must come with its bytes: `originalData` can't be null here.
  const Table record{{"bytes", shot.originalData->view()},
                     {"filePath", shot.filePath},
                     {"albumId", shot.albumId},
                     {"inAppCameraTime", shot.inAppCameraTime}};
  return LkFileUtils::saveToUniquelyNamedFile(
      brisko::encode(Values{record}),
      LkPathUtils::child(folder, LkIdGenerator::uuidInLowercaseHex()));
}

ImportItem CameraShots::read(const std::string& path) {
  const std::string bytes = Files::current().read(path);
  // `keep` encodes a list with this one table.
  const Table record = brisko::decode(bytes)[0].table();
  const Value& time = record["inAppCameraTime"];
  return {.filePath = record["filePath"].toText(),
          .originalData = LkData::make(record["bytes"].toText()),
          .keptPath = path,
          .inAppCameraTime = time.isNumber() ? std::optional(time.number()) : std::nullopt,
          .albumId = record["albumId"].toText()};
}

std::vector<CameraShots::Kept> CameraShots::keptFor(std::string_view userId) {
  std::vector<std::string> ids;
  // If the list of libraries can't be read, the result is empty.
  try {
    ids = HxZuDocStorePath::storedIds();
  } catch (const DiskError&) {
  }
  std::vector<Kept> all;
  for (const std::string& id : ids) {
    Kept kept{id, {}};
    LkDirectoryEnumerator shots(folderOf(id, Uuid(userId)));
    while (auto path = shots.nextFile()) kept.paths.push_back(*path);
    // Libraries without shots are left out.
    if (!kept.paths.empty()) all.push_back(std::move(kept));
  }
  return all;
}

}  // namespace talvo
