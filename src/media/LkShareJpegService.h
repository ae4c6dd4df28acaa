#pragma once

// Sends photos to other people, one after the other, as the previews that the screens show. On this
// host the service "email" opens a mail for each; the others, "facebook" and "flickr", refuse as
// "unauthorized". One run at a time on a thread; see PhotosInTurn.h.
//
// A phone's user may have to sign in to the service in another app. Who comes back from there goes
// on without being asked.

#include "catalog/ZuCatalogService.h"

namespace talvo {

class ModuleRegistry;

namespace LkShareJpegService {

struct Sharing {
  /// The photos that were sent, and true. Or an error with the same and the reason: "Cancelled",
  /// "NoAccess" and "NoNetwork" end it at once; any other is the last photo's that failed.
  AnyPromise resultP;
  Behavior<double> progressB;  ///< how many have been tried
};
/// Nothing for an empty list, and while photos are being shared. Raises an Error for any other
/// service.
std::optional<Sharing> shareMultiplePhotosP(Catalog& catalog, std::string_view service,
                                            const Table& photoIds,
                                            std::function<void()> askToResume = {});
void cancelMultipleShare();
void pauseMultipleShare();
void resumeMultipleShare();

/// "authorized" or "unauthorized".
Promise<std::string> serviceAuthenticationStatusP(std::string_view service);

// Both send one photo that the caller has at hand, also beside a run: the first as one of several.

Promise<void> shareToServiceP(std::string_view service, const Ref<DataBlob>& jpeg,
                              const std::optional<std::string>& title = {});
Promise<void> singlePhotoShareToServiceP(std::string_view service, const Ref<DataBlob>& jpeg,
                                         const std::optional<std::string>& title = {});

void addWorkerTo(ModuleRegistry& registry);

}  // namespace LkShareJpegService

}  // namespace talvo
