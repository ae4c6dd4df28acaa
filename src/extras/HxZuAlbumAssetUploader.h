#pragma once

// Uploads which photos are in which albums (memberships), many at a time, for a catalog in the slot
// store.
//
//   auto uploader = make<HxZuAlbumAssetUploader>(catalog, index);  // with generateIndexSchema
//
// It uploads the memberships that the service doesn't have yet, once it has their album and their
// asset. Nothing is recorded on the device: a membership counts as uploaded when the sync has
// received it from the service.

#include "extras/HxQueryDrivenWorkQueueScheduler.h"
#include "extras/RowsToTry.h"
#include "indexstore/HxIndexStoreSchema.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"
#include "transfers/MembershipRequest.h"
#include "transfers/slots/HxZuCatalog.h"

namespace talvo {

namespace HxZuAlbumAssetUploadUtils {

/// Adds the table `albumAssetUploads`: pending memberships, and which assets and albums the service
/// has.
void generateIndexSchema(HxIndexStoreSchema& schema);

}  // namespace HxZuAlbumAssetUploadUtils

class HxZuAlbumAssetUploader final : public Closeable {
 public:
  /// Starts to upload immediately. Closes with the index.
  HxZuAlbumAssetUploader(const HxZuCatalog& catalog, const Ref<HxIndexStore>& index);

  /// Returns a section for the diagnostic log, which the caller has to add.
  LogSection sendDiagnosticLogData() const;

  std::string_view className() const noexcept override { return "HxZuAlbumAssetUploader"; }

 private:
  using Memberships = std::vector<MembershipRequest::Membership>;
  Promise<void> uploadAssetsForAlbumP(std::string albumId);
  Memberships pendingIn(const Rows& rows) const;
  Promise<void> sendP(std::string albumId, Memberships batch);

  const HxZuCatalog catalog_;
  const Ref<HxIndexStore> index_;
  const Ref<RowsToTry> albums_;
  const Ref<HxQueryDrivenWorkQueueScheduler> scheduler_;
  /// Memberships that the service has refused; they aren't sent again while this exists.
  std::set<std::string> refused_;
};

}  // namespace talvo
