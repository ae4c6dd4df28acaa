#pragma once

// Shares photos with other people, one by one, as the previews that the screens show. The service
// "email" opens a new mail for each photo. The other services, "facebook" and "flickr", always
// refuse with "unauthorized". Each thread shares one batch at a time; see PhotoBatch.h.
//
// On a phone, the user may have to sign in to the service in another app. When the user returns
// signed in, sharing continues without asking.

#include "catalog/ZuCatalogService.h"

namespace talvo {

class ModuleRegistry;

namespace LkShareJpegService {

struct Sharing {
  /// Resolves with the ids of the shared photos, and true. If not all photos could be shared, fails
  /// with these ids and a reason: "Cancelled", "NoAccess" and "NoNetwork" end the batch at once;
  /// any other is the reason of the last photo that failed.
  AnyPromise resultP;
  Behavior<double> progressB;  ///< how many photos have been processed
};
/// Starts to share the photos. Returns std::nullopt if the list is empty, or if another batch is
/// running. Raises an Error if the service isn't "email", "facebook" or "flickr". PhotoBatch.h
/// describes `askToResume`.
std::optional<Sharing> shareMultiplePhotosP(Catalog& catalog, std::string_view service,
                                            const Table& photoIds,
                                            std::function<void()> askToResume = {});
void cancelMultipleShare();
void pauseMultipleShare();
void resumeMultipleShare();

/// Resolves with "authorized" or "unauthorized".
Promise<std::string> serviceAuthenticationStatusP(std::string_view service);

// Both functions share a single JPEG, even while a batch is running. The batch itself uses the
// first one for each of its photos.

Promise<void> shareToServiceP(std::string_view service, const Ref<DataBlob>& jpeg,
                              const std::optional<std::string>& title = {});
Promise<void> singlePhotoShareToServiceP(std::string_view service, const Ref<DataBlob>& jpeg,
                                         const std::optional<std::string>& title = {});

/// Registers the worker that sends the photos.
void addWorkerTo(ModuleRegistry& registry);

}  // namespace LkShareJpegService

}  // namespace talvo
