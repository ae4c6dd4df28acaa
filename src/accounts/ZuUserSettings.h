#pragma once

// Small things that are kept for a user: on the service, where all devices see them, such as what
// was looked at last; on this device, such as how many photos wait to be sent; and the device's
// registration for push messages.

#include "accounts/ZuUser.h"

namespace talvo::ZuUserSettings {

/// Up to where the activity of a catalog was seen: a time as text. Absent when there is none.
Running<void> setActivityBookmarkP(ZuUser& user, std::string catalogId, std::string bookmark);
Behavior<Value> getActivityBookmarkB(ZuUser& user, const std::string& catalogId);

/// Whether the user lets the app tell how it is used: true, false or absent. What is set shows at
/// once.
Behavior<Value> vantrelOptInB(ZuUser& user);
Promise<Value> vantrelOptInP(ZuUser& user);
Running<void> setVantrelOptInP(ZuUser& user, std::optional<bool> isIn);

/// With how many people the user may share a catalog.
Promise<int64_t> collaboratorLimitP(ZuUser& user);
/// After how many days without the app its user is reminded to import.
Promise<int64_t> daysToNotifyLocallyWithoutAppLaunchP(ZuUser& user);

/// How many of a catalog's documents have been downloaded: as the service knows it, which is told
/// only once all are there, and on this device. Neither ever goes back.
Running<void> setDownloadBookmarkP(ZuUser& user, std::string catalogId, int64_t count,
                                   bool doneCounting);
/// False where the service knows none, then the device's count.
Behavior<Value, int64_t> getDownloadBookmarkB(ZuUser& user, const std::string& catalogId);

/// How many photos of a catalog wait to be sent.
Behavior<int64_t> getPendingUploadCountB(ZuUser& user, const std::string& catalogId);
Running<int64_t> addToPendingUploadCountP(ZuUser& user, const std::string& catalogId,
                                          int64_t added = 1);
Running<void> resetPendingUploadCountP(ZuUser& user, const std::string& catalogId);

/// When the user last used a "computer", "phone", "tablet" and the "web", as texts.
Promise<Table> deviceClassesUsedP(ZuUser& user);
/// Now, or at the time that is given.
Running<void> setDeviceClassUsedP(ZuUser& user, const std::string& deviceClass,
                                  std::optional<std::string> time = {});
Running<void> DEBUG_clearDeviceClassUsedP(ZuUser& user, const std::string& deviceClass);

/// Has the service send push messages for the user to this device, in place of an earlier
/// registration. The token is a text or a data blob.
Running<void> registerDeviceTokenP(ZuUser& user, std::string_view appId,
                                   std::string_view pushEnvironment, const Value& token);
/// Ends that, also if the registration is still under way. ("error", "no_token") when the user has
/// signed out already.
Running<void> deleteDeviceTokenP(ZuUser& user);

}  // namespace talvo::ZuUserSettings
