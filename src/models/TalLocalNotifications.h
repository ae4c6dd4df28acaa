#pragma once

// The reminder to open the app, without which nothing is imported by itself. Each time that the app
// becomes active it is put off anew.

#include "bridge/HxModel.h"

namespace talvo::TalLocalNotifications {

/// `periodOfUnuse` is what the host schedules: `when`, in seconds from now, a `message`, and the
/// `action` of its button; absent for none. A library may be given at once.
Ref<HxModel> model(const std::optional<std::string>& libraryId);

}  // namespace talvo::TalLocalNotifications
