#include "docstore/DocStoreModules.h"

#include "docstore/overlay/ZuDocStoreEventProcessorImp.h"
#include "docstore/slots/HxDocStoreMessageProcessor.h"

namespace talvo {

void DocStoreModules::addTo(ModuleRegistry& registry) {
  HxDocStoreMessageProcessor::addTo(registry);
  ZuDocStoreEventProcessorImp::addTo(registry);
}

}  // namespace talvo
