#pragma once

// A catalog on the cloud service as a sync agent reaches it, for an app that keeps its documents in
// the slot store:
//
//   auto agent = make<HxSyncAgent>(store, make<HxZuSyncPeer>(catalog), "zu");
//
// It reads the catalog's feed of updates, and sends photos' fields, albums and what lies in them,
// one at a time. Binaries are sent by others (extras/HxZuBinaryUploader.h).
//
// What the service refuses for good is refused for good here too. A membership whose photo or album
// has still to be sent waits for that.

#include "accounts/ServiceAnswer.h"
#include "docstore/slots/HxSyncPeer.h"
#include "transfers/slots/HxZuCatalog.h"

namespace talvo {

class HxZuSyncPeer final : public HxSyncPeer {
 public:
  struct Options {
    /// Somebody else puts photos into albums (extras/HxZuAlbumAssetUploader.h).
    bool suppressAlbumAssetUploads = false;
  };
  explicit HxZuSyncPeer(HxZuCatalog catalog, Options options);
  explicit HxZuSyncPeer(HxZuCatalog catalog) : HxZuSyncPeer(std::move(catalog), Options()) {}

  Promise<Table> changedDocsP(const Value& since) override;
  Promise<Table> sendUpdatesP(const Table& updates) override;
  Table diagnosticLogEntries() override;

  std::string_view className() const noexcept override { return "HxZuSyncPeer"; }

 private:
  /// The page behind a link of the service, or the first one.
  Promise<Table> readFeedP(std::string link);
  /// Gives why the service refuses the update, or false when it has taken it.
  using Refusal = Promise<Value>;
  Refusal sendAssetP(const Table& update);
  Refusal sendAlbumP(const Table& update);
  Refusal sendMembershipP(const Table& update);
  struct Request {
    const char* method;
    std::string path;
    std::string body = {};
    std::string membership = {};  ///< that it makes
  };
  static Value refusalIn(const Request& request, const ServiceAnswer& answer);
  Refusal requestP(Request request);

  const HxZuCatalog catalog_;
  const Options options_;
};

}  // namespace talvo
