#pragma once

// What a sync peer needs for a catalog on the cloud service.

#include <functional>
#include <map>
#include <string>

#include "reactive/LkPromises.h"

namespace talvo::HxZuSyncUtils {

/// The content of a document as one text of 40 hexadecimal digits: equal for two that differ only
/// in what the store, the device or the service adds.
std::string hashDocValue(const Table& document);

/// Sends a change. Gives why the service refuses it, or false when it has taken it.
using Upload = std::function<Promise<Value>(const Table& update)>;
/// By the documents' types. Those with an empty one needn't be sent.
using Uploads = std::map<std::string, Upload, std::less<>>;

/// Sends one change after the other, and gives what is refused (docstore/slots/HxSyncPeer.h).
Running<Table> sendUpdatesP_imp(const Table& updates, const Uploads& uploads);

/// For what the service will never take.
Table refusal(std::string_view message);

}  // namespace talvo::HxZuSyncUtils
