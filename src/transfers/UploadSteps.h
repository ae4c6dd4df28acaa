#pragma once

// The steps of ZuCentralUploadTask.h, and the state that the steps of one upload share.

#include "transfers/AssetPicture.h"
#include "transfers/ZuCentralUploadTask.h"

namespace talvo {

/// Values that were sent without a response, the latest last. They may have arrived.
inline constexpr Field<Table> kUnansweredValues{"_localOnly", "_unansweredValues"};

class Upload final : public Object {
 public:
  explicit Upload(const ZuCentralUploadTask::Arguments& arguments);
  std::string_view className() const noexcept override { return "Upload"; }

  const ZuCentralUploadTask::Arguments arguments;
  std::string docUrl;         ///< the URL of the document
  const std::string baseUrl;  ///< the URL of the service
  /// The document and its local overlay, as they were when the upload began.
  Table document;
  Table localOverlay;

  /// Whether the upload has sent and written nothing so far.
  bool nop = true;
  /// The id of the revision that has the look of this device's pictures. Empty until this upload
  /// has created this revision, or found it on the service.
  std::string newRevId;
  /// Returns the id of the asset's newest revision, according to the latest download. Before the
  /// first download, this is the revision that this device has uploaded. Empty if there is none.
  std::string latestRevision() const;

  /// Merges an overlay into the document.
  Running<void> applyOverlayP(const Table& overlay) const;
  /// An edit of the document. With `onlyWhile` it only applies if this field still has the value
  /// that it had when the upload began.
  struct Edit {
    Table overlay;
    const Field<std::string_view>* onlyWhile = nullptr;
  };
  /// Applies several edits, all or none.
  Running<void> applyOverlaysP(const std::vector<Edit>& edits) const;
  /// Stores the value that the service now has for the document.
  Running<void> setServerValueP(const Table& value) const;

  /// Returns the edits that the service doesn't have yet. A removed field has a `_delete` mark.
  Table payload() const;
  /// Sends the edits in `payload` as `body`, after recording them in the document. If the response
  /// is lost, the device can recognise its own edits by this record. It is removed again if the
  /// service certainly hasn't stored them. Otherwise an older edit of another device could later be
  /// taken for a newer one.
  HttpResult sendP(Table payload, std::string url, std::string body, HttpOptions options) const;
  /// Fetches the document from the service, which has just accepted the payload.
  HttpResult reloadP(const Table& payload) const;
  /// Returns the payload as it is sent: JSON's null replaces the `_delete` marks.
  static Table withNulls(const Table& payload);
  /// Waits until the thread is idle. For an upload step that has nothing to send.
  static Promise<void> idleP();
  /// Marks the document as uploaded, for a step that has found no fields to send.
  Promise<void> markUploadedP();

  HttpResult putP(const std::string& url, const Value& data, const HttpOptions& options) const {
    return arguments.zuUser->putP(url, data, options);
  }

 private:
  /// Returns the position of the record that `sendP` needs; absent if there was one already.
  Promise<Value> recordPendingP(Table payload) const;
};

namespace UploadSteps {

/// Makes the memberships and shares of an album or an asset be sent again, after the service has
/// lost the album or asset.
Promise<void> sendMembershipsAgainP(Ref<DocumentStore> store, Ref<HxIndexStore> index,
                                    std::string id);

using Step = Promise<void>(Upload& upload);

Step uploadAssetMetadataP;
Step uploadAssetProxyP;
Step uploadAssetOriginalP;

Promise<void> uploadAssetRenditionP(Upload& upload, const AssetPicture* picture);

Step uploadAlbumP;
Step uploadCommentP;
Step uploadSpaceP;
Step deleteAssetP;
Step deleteAlbumP;
Step deleteCommentP;
Step deleteSpaceP;

}  // namespace UploadSteps

}  // namespace talvo
