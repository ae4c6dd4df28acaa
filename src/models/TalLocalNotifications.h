#pragma once

// A notification that reminds the user to open the app, because new photos are only imported while
// it runs. Each time that the app becomes active, the notification is postponed.

#include "bridge/HxModel.h"

namespace talvo::TalLocalNotifications {

/// The value's field `periodOfUnuse` is the notification that the host has to schedule: a record of
/// `when` (in seconds from now), `message`, and `action` (the text of its button). Absent if there
/// is none. `libraryId` is the library that is open now, if any.
Ref<HxModel> model(const std::optional<std::string>& libraryId);

}  // namespace talvo::TalLocalNotifications
