#include "util/LkData.h"

#include "platform/Files.h"
#include "util/HxDigest.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo::LkData {

namespace {
constexpr uint64_t kLargestRead = 256 << 20;
}

size_t length(const Value& value) {
  auto* data = value.as<DataBlob>();
  return data ? data->view().size() : 0;
}

Ref<DataBlob> memoryMappedContentsOfFile(const std::string& path) {
  try {
    Files& files = Files::current();
    auto known = files.attributes(path);
    auto volume = files.volume(path);
    auto own = files.volume(LkPathUtils::getStandardFilePath("zorvaAppData"));
    if (!known || !volume || !own) return nullptr;
    // If a memory card is removed while a file on it is mapped, the process crashes. So files on
    // other volumes are read instead, except for videos, which may not fit in memory.
    bool isMapped = volume->number == own->number || known->size > kLargestRead;
    return isMapped ? talvo::make<DataBlob>(files.map(path)) : make(files.read(path));
  } catch (const DiskError&) {
    return nullptr;
  }
}

Outcome saveToUniquelyNamedFile(const DataBlob& data, const std::string& path) {
  return LkFileUtils::saveToUniquelyNamedFile(data.view(), path);
}

std::string digest(std::string_view bytes, std::string_view algorithm) {
  return HxDigest::digest(bytes, algorithm).hex;
}

}  // namespace talvo::LkData
