#pragma once

// The worker of a slot store: one for each database, which it keeps open and which nobody else
// touches. HxDocStore is its client; the messages are named like the operations of HxDocStoreImp
// that answer them.

namespace talvo {

class ModuleRegistry;

namespace HxDocStoreMessageProcessor {
void addTo(ModuleRegistry& registry);
}

}  // namespace talvo
