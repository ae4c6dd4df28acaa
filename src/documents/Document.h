#pragma once

// What the documents of a catalog have in common, whichever kind of store keeps them. The fields of
// each kind have a header of their own: AssetFields.h, AlbumFields.h, SpaceFields.h,
// CommentFields.h, CatalogFields.h.

#include "docstore/Field.h"

namespace talvo::Document {

using Text = std::string_view;

// The types of documents.
inline constexpr Text kAsset = "asset";
inline constexpr Text kAlbum = "album";
inline constexpr Text kAlbumAsset = "album_asset";  ///< an asset's membership in an album
inline constexpr Text kSpace = "space";             ///< what is shared by a web link
inline constexpr Text kSpaceAsset = "space_asset";
inline constexpr Text kSpaceAlbum = "space_album";
inline constexpr Text kSpaceUser = "space_user";
inline constexpr Text kComment = "comment";
inline constexpr Text kAutoImport = "autoImport";  ///< what automatic import has seen
inline constexpr Text kCatalog = "catalog";

/// Returns the type of a document; empty if it has none.
Text typeOf(const Table& document);
Text idOf(const Table& document);
bool isDeleted(const Table& document);

/// A number that grows whenever the document changes in its store. Absent if the store doesn't have
/// the document.
inline constexpr Field<int64_t> changeCounter{"_changeCounter"};
/// When the service created the document. Assets, and all documents of sync/slots/HxZuSyncPeer.h,
/// have this in `createdOnService`. Other documents have it in `created`.
inline constexpr Field<Text> createdOnService{"_serverProvidedMetadata", "created"};
inline constexpr Field<Text> created{"created"};
/// When the document last changed on the service. Assets don't have this field.
inline constexpr Field<Text> updated{"updated"};
/// "uploaded" when the service has the document's fields; see transfers/ZuCatalogUploadStatus.h.
inline constexpr Field<Text> metadataUploadStatus{"_zuMetadataUploadStatus"};
/// The fields that were sent last, until they come back from the service.
inline constexpr Field<Table> uploadedValues{"_localOnly", "_uploadedValues"};
/// Documents with a lower wave are sent first; 1 if absent.
inline constexpr Field<int64_t> uploadWave{"_localOnly", "uploadWave"};
/// The service's values of fields that another device changed at the same time as this one.
inline constexpr Field<Table> conflict{"_conflict"};

}  // namespace talvo::Document
