/*
 * Puts a file or bytes into the photo library's folder and reports the URL and checksum of what
 * was saved. Both ways first work out the path, then write under a free name, and then describe
 * the file.
 */
#include "media/LkAssetsLibraryExportService.h"

#include "core/Universe.h"
#include "media/LkAssetsLibraryImportService.h"
#include "platform/PhotoLibrary.h"
#include "util/HxDigest.h"
#include "util/LkData.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {

// Raises an Error if the name is refused, before anything is written.
std::string pathFor(const std::string& name) {
  const std::string& library = Universe::current().process().platform<PhotoLibrary>().folder;
  return LkPathUtils::checkedChild(library, name).valuesOrThrow()[0].toText();
}

// Uses the path that the save returned and not the requested one, because the file may have got a
// different name. An error is passed on as it is.
Outcome describe(const Outcome& saved) {
  if (!saved.isData()) return saved;
  const std::string path = saved[0].toText();
  return Outcome::data(LkAssetsLibraryImportService::urlOf(path),
                       HxDigest::digestFile(path, "SHA256").hex);
}

}  // namespace

Outcome LkAssetsLibraryExportService::saveAsset(const std::string& name,
                                                const std::string& sourcePath) {
  return describe(LkFileUtils::copyToUniquelyNamedFile(sourcePath, pathFor(name)));
}

Outcome LkAssetsLibraryExportService::saveAsset(const std::string& name, const DataBlob& bytes) {
  return describe(LkData::saveToUniquelyNamedFile(bytes, pathFor(name)));
}

}  // namespace talvo
