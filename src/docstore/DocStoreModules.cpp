#include "docstore/DocStoreModules.h"

#include "docstore/HxDocStoreMessageProcessor.h"
#include "docstore/ZuDocStoreEventProcessorImp.h"

namespace talvo {

void DocStoreModules::addTo(ModuleRegistry& registry) {
  HxDocStoreMessageProcessor::addTo(registry);
  ZuDocStoreEventProcessorImp::addTo(registry);
}

}  // namespace talvo
