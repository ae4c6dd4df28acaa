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

/// A function that sends a change to the service. It resolves with false if the service has
/// accepted the change, or else with the reason why not.
using Upload = std::function<Promise<Value>(const Table& update)>;
/// The upload functions by document type. Documents of a type with an empty function aren't sent.
/// Those of a type that isn't here are refused.
using Uploads = std::map<std::string, Upload, std::less<>>;

/// Sends the changes one after another. Resolves with those that the service has refused, in the
/// form that docstore/slots/HxSyncPeer.h describes.
Running<Table> sendUpdatesP_imp(const Table& updates, const Uploads& uploads);

/// Returns the refusal of a change that the service will never accept.
Table refusal(std::string_view message);

}  // namespace talvo::HxZuSyncUtils
