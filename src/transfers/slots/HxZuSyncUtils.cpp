#include "transfers/slots/HxZuSyncUtils.h"

#include "core/LkLogging.h"
#include "core/LkTableArchiving.h"
#include "util/HxDigest.h"

namespace talvo {

std::string HxZuSyncUtils::hashDocValue(const Table& document) {
  Table content = document.copy();
  for (const char* key : {"_serverProvidedMetadata", "_id", "_slot", "_hash", "_changeCounter",
                          "_localOnly", "_timestamp", "_syncStatus"})
    content.set(key, {});
  LkLogging::log("HxZuSyncUtils :: hashDocValue").info("%s", content);
  return HxDigest::digest(LkTableArchiving::simpleTableToChunkString(content), "SHA1").hex;
}

}  // namespace talvo
