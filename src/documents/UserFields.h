#pragma once

// The fields of a user's document: the account as the service has it, and what this device keeps of
// the user.

#include "documents/Document.h"

namespace talvo::UserFields {

using Text = std::string_view;

inline constexpr Text kType = "user";

inline constexpr Field<Text> firstName{"first_name"};
inline constexpr Field<Text> lastName{"last_name"};
inline constexpr Field<Text> fullName{"full_name"};
inline constexpr Field<Text> email{"email"};

// What the service sets for the account.
/// The number of people with whom the user may share a catalog.
inline constexpr Field<int64_t> catalogUsersLimit{"limits", "catalog_users"};
/// The number of days without use after which the app reminds the user to import photos.
inline constexpr Field<int64_t> daysUntilReminder{"config", "notify_local_without_app_launch"};

}  // namespace talvo::UserFields
