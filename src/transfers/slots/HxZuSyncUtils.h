#pragma once

// Helpers for a sync peer whose catalog is on the cloud service.

#include <functional>
#include <map>
#include <string>

#include "reactive/LkPromises.h"

namespace talvo::HxZuSyncUtils {

/// Returns a hash of a document's content, with 40 hexadecimal digits. It ignores whatever the
/// store, the device or the service adds.
std::string hashDocValue(const Table& document);

/// Sends a change to the service. Returns false if the service has accepted it, or else why not.
using Upload = std::function<Promise<Value>(const Table& update)>;
/// The upload functions by document type. Documents of a type with an empty function aren't sent.
using Uploads = std::map<std::string, Upload, std::less<>>;

/// Sends one change after the other. Returns the refused ones, as docstore/slots/HxSyncPeer.h
/// describes.
Running<Table> sendUpdatesP_imp(const Table& updates, const Uploads& uploads);

/// Returns the refusal of a change that the service will never accept.
Table refusal(std::string_view message);

}  // namespace talvo::HxZuSyncUtils
