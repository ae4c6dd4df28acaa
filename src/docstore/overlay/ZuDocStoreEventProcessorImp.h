#pragma once

// The worker thread of an overlay store. There is one for each store id, and only this thread uses
// the store's database. ZuDocStore sends it requests, and ZuDocStoreImp carries them out.

namespace talvo {

class ModuleRegistry;

namespace ZuDocStoreEventProcessorImp {
void addTo(ModuleRegistry& registry);
}

}  // namespace talvo
