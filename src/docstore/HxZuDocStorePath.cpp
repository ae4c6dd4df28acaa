#include "docstore/HxZuDocStorePath.h"

#include "platform/Files.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo::HxZuDocStorePath {

std::string folderOf(Uuid catalogId) {
  std::string documents = LkPathUtils::getStandardFilePath("spindaraDocuments");
  return LkPathUtils::child(LkPathUtils::child(documents, catalogId), "Catalog.zucat");
}

std::string dirPathForCatalogId(Uuid catalogId) {
  std::string folder = folderOf(catalogId);
  LkFileUtils::mkdir(folder).valuesOrThrow();
  return folder;
}

std::vector<std::string> storedIds() {
  std::vector<std::string> ids;
  for (const auto& [name, kind] :
       Files::current().list(LkPathUtils::getStandardFilePath("spindaraDocuments")))
    if (HxArguments_uuid::isUuid(std::string_view(name))) ids.push_back(name);
  return ids;
}

}  // namespace talvo::HxZuDocStorePath
