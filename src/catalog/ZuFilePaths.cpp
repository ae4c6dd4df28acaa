#include "catalog/ZuFilePaths.h"

#include "core/HxArguments_uuid.h"
#include "util/LkDate.h"
#include "util/LkDirectoryEnumerator.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {

std::string folderIn(const char* standardFolder, std::string_view catalogId, const char* name) {
  using LkPathUtils::child;
  return child(child(LkPathUtils::getStandardFilePath(standardFolder), Uuid(catalogId)), name);
}

}  // namespace

std::string ZuFilePaths::getStandardOriginalFolderDocumentsPath(std::string_view catalogId) {
  return folderIn("spindaraDocuments", catalogId, "Originals");
}

std::string ZuFilePaths::getStandardOriginalFolderCachesPath(std::string_view catalogId) {
  return folderIn("spindaraCaches", catalogId, "Originals");
}

std::string ZuFilePaths::shotsFolder(std::string_view catalogId) {
  return folderIn("spindaraDocuments", catalogId, "Shots");
}

bool ZuFilePaths::hasShotsOfOthers(std::string_view catalogId, std::string_view userId) {
  const std::string folder = shotsFolder(catalogId);
  const std::string own = LkPathUtils::child(folder, userId) + "/";
  for (LkDirectoryEnumerator shots(folder); auto shot = shots.nextFile();)
    if (!shot->starts_with(own)) return true;
  return false;
}

std::string ZuFilePaths::originalsFolderForDate(std::string_view folder,
                                                std::string_view captureDate) {
  std::string_view day = captureDate.substr(0, 10);
  if (!LkDate::isLike(day, "0000-00-00")) day = "0000-00-00";
  std::string path(folder);
  for (size_t length : {4, 7, 10}) path = LkPathUtils::child(path, day.substr(0, length));
  return path;
}

}  // namespace talvo
