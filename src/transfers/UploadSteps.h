#pragma once

// The steps of ZuCentralUploadTask.h, and what those of one upload share.

#include "transfers/AssetPicture.h"
#include "transfers/ZuCentralUploadTask.h"

namespace talvo {

/// What may have arrived without an answer: the latest last.
inline constexpr Field<Table> kUnansweredValues{"_localOnly", "_unansweredValues"};

class Upload final : public Object {
 public:
  explicit Upload(const ZuCentralUploadTask::Arguments& arguments);
  std::string_view className() const noexcept override { return "Upload"; }

  const ZuCentralUploadTask::Arguments arguments;
  /// The document's own address, and the service's.
  std::string docUrl;
  const std::string baseUrl;
  /// As they were when the upload began.
  Table document;
  Table localOverlay;

  /// Nothing was sent or written.
  bool nop = true;
  /// The revision that this upload has given the device's look, or has found to have it.
  std::string newRevId;
  /// The latest one that the service has told of; of a new asset, the one that this device has
  /// made. Empty if none is known.
  std::string latestRevision() const;

  /// Notes something in the document.
  Running<void> applyOverlayP(const Table& overlay) const;
  /// The same for several overlays, all or none. One with a field is only for a document that still
  /// has there what it had when the upload began.
  struct Edit {
    Table overlay;
    const Field<std::string_view>* onlyWhile = nullptr;
  };
  Running<void> applyOverlaysP(const std::vector<Edit>& edits) const;
  /// What the service has of the document, or of another.
  Running<void> setServerValueP(const Table& value) const;

  /// The edits that the service doesn't have yet; with marks where something was removed.
  Table payload() const;
  /// Notes what is sent next. Should its answer be lost, the device knows its own edit again. Gives
  /// the place of the note; absent when it was there already. After an error it mustn't be sent.
  Promise<Value> noteSendingP(Table payload) const;
  /// Sends the edits of an album or a share, with that note. It goes again when they can't have
  /// arrived: else they would give way to an older edit of another device.
  HttpResult sendP(Table payload, std::string body, HttpOptions options) const;
  /// As it is sent: with JSON's null for those marks.
  static Table withNulls(const Table& payload);
  /// What of a document the service can have.
  static Table withoutNotes(const Table& document);
  /// For a step without anything to send.
  static Promise<void> restP();
  Promise<void> nothingToUploadP();

  HttpResult putP(const std::string& url, const Value& data, const HttpOptions& options) const {
    return arguments.zuUser->putP(url, data, options);
  }
};

namespace UploadSteps {

/// For an album or an asset that the service has lost: has its memberships sent again.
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
