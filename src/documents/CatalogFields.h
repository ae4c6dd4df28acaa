#pragma once

// The fields of the document that describes a catalog itself.

#include "documents/Document.h"

namespace talvo::CatalogFields {

using Text = std::string_view;

/// The address of the owner's account: `kAccount`, followed by the user's id.
inline constexpr Field<Text> owner{"owner", "id"};
inline constexpr const char* kAccount = "urn:spindara:account:";

}  // namespace talvo::CatalogFields
