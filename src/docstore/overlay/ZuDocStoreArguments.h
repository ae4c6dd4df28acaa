#pragma once

// What the overlay store asks of its arguments. Its client checks them before it sends a request,
// its worker before it answers one.

#include <optional>
#include <string>

#include "core/Table.h"

namespace talvo::ZuDocStoreArguments {

/// In debug mode, what is wrong with a document's type or id; the operation is named.
std::optional<std::string> faultOf(std::string_view operation, std::string_view docType,
                                   std::string_view docId);
/// Raises an Error, which names the operation, for a key that begins with "_" and isn't one of
/// those that an overlay may hold at its top.
void checkOverlayKeys(std::string_view operation, const Table& overlay);
/// Raises an Error unless it is "local", "server" or "fork": the check "ZuDocStore.resolveWith".
void checkResolveWith(std::string_view resolveWith);

}  // namespace talvo::ZuDocStoreArguments
