#include "docstore/HxZuDocStorePath.h"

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

}  // namespace talvo::HxZuDocStorePath
