#include "docstore/DocumentStore.h"

#include "docstore/HxDocStore.h"
#include "docstore/ZuDocStore.h"
#include "runtime/HxCapabilities.h"

namespace talvo {

DocumentStore::Opened DocumentStore::open(std::string_view storeId) {
  if (HxCapabilities::getCapability("ZuDocStore.disable"))
    throw Error("DocumentStore: the framework store can't be used for catalogs as yet");
  return {make<ZuDocStore>(storeId), nullptr};
}

}  // namespace talvo
