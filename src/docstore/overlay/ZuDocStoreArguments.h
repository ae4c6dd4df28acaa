#pragma once

// Checks for the arguments of the overlay store's operations. The client checks them before it
// sends a request, the worker before it answers one.

#include <optional>
#include <string>

#include "core/Table.h"

namespace talvo::ZuDocStoreArguments {

/// Returns what is wrong with a document's type or id, with the operation's name; std::nullopt if
/// nothing is. Checks in debug mode only.
std::optional<std::string> faultOf(std::string_view operation, std::string_view docType,
                                   std::string_view docId);
/// Raises an Error, which names the operation, for a top-level key that begins with "_" but isn't
/// one of those that an overlay may have.
void checkOverlayKeys(std::string_view operation, const Table& overlay);
/// Raises an Error unless the text is "local", "server" or "fork". (The store itself refuses
/// "fork": catalog/ZuCatConflicts.h carries it out.) Registers this rule for argument checks as
/// "ZuDocStore.resolveWith".
void checkResolveWith(std::string_view resolveWith);

}  // namespace talvo::ZuDocStoreArguments
