#pragma once

// The worker thread of a slot store. There is one for each database, and only this thread uses it.
// HxDocStore sends it requests, which are named like the operations of HxDocStoreImp that carry
// them out.

namespace talvo {

class ModuleRegistry;

namespace HxDocStoreMessageProcessor {
void addTo(ModuleRegistry& registry);
}

}  // namespace talvo
