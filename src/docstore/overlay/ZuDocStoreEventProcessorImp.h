#pragma once

// The worker of an overlay store: one for each store id, which keeps the database open and which
// nobody else touches. ZuDocStore is its client; the messages are answered by the operations of
// ZuDocStoreImp.

namespace talvo {

class ModuleRegistry;

namespace ZuDocStoreEventProcessorImp {
void addTo(ModuleRegistry& registry);
}

}  // namespace talvo
