#pragma once

// Connects a sync agent to a catalog on the cloud service, for an app that keeps its documents in
// the slot store:
//
//   auto agent = make<HxSyncAgent>(store, make<HxZuSyncPeer>(catalog), "zu");
//
// It reads the catalog's feed of updates. It uploads the fields of photos, albums, and which photos
// are in them, one change at a time. Originals and renditions are uploaded by
// extras/HxZuBinaryUploader.h.
//
// If the service refuses a change permanently, the agent doesn't send it again. If it refuses to
// add a photo to an album because either hasn't been uploaded yet, the agent retries later.

#include "accounts/ServiceAnswer.h"
#include "docstore/slots/HxSyncPeer.h"
#include "transfers/slots/HxZuCatalog.h"

namespace talvo {

class HxZuSyncPeer final : public HxSyncPeer {
 public:
  struct Options {
    /// Don't upload additions of photos to albums, because extras/HxZuAlbumAssetUploader.h does
    /// that.
    bool suppressAlbumAssetUploads = false;
  };
  explicit HxZuSyncPeer(HxZuCatalog catalog, Options options);
  explicit HxZuSyncPeer(HxZuCatalog catalog) : HxZuSyncPeer(std::move(catalog), Options()) {}

  Promise<Table> changedDocsP(const Value& since) override;
  Promise<Table> sendUpdatesP(const Table& updates) override;
  Table diagnosticLogEntries() override;

  std::string_view className() const noexcept override { return "HxZuSyncPeer"; }

 private:
  /// Reads the feed's page at `link`, or the first page if `link` is empty.
  Promise<Table> readFeedP(std::string link);
  /// Resolves with the reason why the service refused the update, or with false if it accepted it.
  using Refusal = Promise<Value>;
  Refusal sendAssetP(const Table& update);
  Refusal sendAlbumP(const Table& update);
  Refusal sendMembershipP(const Table& update);
  struct Request {
    const char* method;
    std::string path;
    std::string body = {};
    std::string membership = {};  ///< id of the membership that this creates
  };
  static Value refusalIn(const Request& request, const ServiceAnswer& answer);
  Refusal requestP(Request request);

  const HxZuCatalog catalog_;
  const Options options_;
};

}  // namespace talvo
