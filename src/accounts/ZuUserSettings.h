#pragma once

// Small values that are stored for a user. Some are on the service, where all devices see them,
// such as what the user has looked at last. Others are on this device only, such as the total for
// the progress of uploads. The device's registration for push messages is here too.

#include "accounts/ZuUser.h"

namespace talvo::ZuUserSettings {

/// The time up to which the user has seen the activity of a catalog, as a text. Absent if there is
/// none.
Running<void> setActivityBookmarkP(ZuUser& user, std::string catalogId, std::string bookmark);
Behavior<Value> getActivityBookmarkB(ZuUser& user, const std::string& catalogId);

/// Whether the user lets the app report how it is used: true, false or absent. A change shows at
/// once, before the service has confirmed it.
Behavior<Value> vantrelOptInB(ZuUser& user);
Promise<Value> vantrelOptInP(ZuUser& user);
Running<void> setVantrelOptInP(ZuUser& user, std::optional<bool> isIn);

/// The number of people with whom the user may share a catalog.
Promise<int64_t> collaboratorLimitP(ZuUser& user);
/// The number of days without use after which the app reminds the user to import photos.
Promise<int64_t> daysToNotifyLocallyWithoutAppLaunchP(ZuUser& user);

/// Stores how many changes of a catalog this device has downloaded, including those that it had
/// sent itself. `doneCounting` means that everything has been downloaded; only then is the count
/// also sent to the service, where the user's other devices measure the progress of their downloads
/// by it. A smaller count than the stored one is ignored.
Running<void> setDownloadBookmarkP(ZuUser& user, std::string catalogId, int64_t count,
                                   bool doneCounting);
/// Two counts of downloaded changes (see `setDownloadBookmarkP`): that of the service, or false if
/// it has none, and that of this device.
Behavior<Value, int64_t> getDownloadBookmarkB(ZuUser& user, const std::string& catalogId);

/// How many photos were added to a catalog on this device since everything was last uploaded.
/// Photos that were uploaded meanwhile still count: this is the total for the progress of uploads.
Behavior<int64_t> getPendingUploadCountB(ZuUser& user, const std::string& catalogId);
Running<int64_t> addToPendingUploadCountP(ZuUser& user, const std::string& catalogId,
                                          int64_t added = 1);
Running<void> resetPendingUploadCountP(ZuUser& user, const std::string& catalogId);

/// When the user last used a device of each class: "computer", "phone", "tablet" and "web". The
/// times are texts.
Promise<Table> deviceClassesUsedP(ZuUser& user);
/// Records that the user has just used a device of this class, or used it at the given time.
Running<void> setDeviceClassUsedP(ZuUser& user, const std::string& deviceClass,
                                  std::optional<std::string> time = {});
Running<void> DEBUG_clearDeviceClassUsedP(ZuUser& user, const std::string& deviceClass);

/// Registers this device for the user's push messages, in place of an earlier registration. The
/// token is a text or a data blob.
Running<void> registerDeviceTokenP(ZuUser& user, std::string_view appId,
                                   std::string_view pushEnvironment, const Value& token);
/// Removes the registration, even one that is still in progress. The result is ("error",
/// "no_token") if the user has signed out already.
Running<void> deleteDeviceTokenP(ZuUser& user);

}  // namespace talvo::ZuUserSettings
