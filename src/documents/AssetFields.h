#pragma once

// The fields of an asset: a photo or a video. What is under `_localOnly` belongs to this device and
// is never sent; what is under `_serverProvidedMetadata` comes from the service.

#include "documents/Document.h"

namespace talvo::AssetFields {

using Text = std::string_view;

inline constexpr Field<double> width{"width"};
inline constexpr Field<double> height{"height"};
inline constexpr Field<double> croppedWidth{"develop", "croppedWidth"};
inline constexpr Field<double> croppedHeight{"develop", "croppedHeight"};
/// The settings of an edit as one text. The service may send them in this form.
inline constexpr Field<Text> tempXmp{"develop", "TEMP_XMP"};
inline constexpr Field<Text> captureDate{"captureDate"};  ///< in the photo's own time zone
inline constexpr Field<Text> originalCaptureDate{"originalCaptureDate"};  ///< before corrections
inline constexpr Field<Text> caption{"caption"};
inline constexpr Field<Text> eventName{"eventName"};
inline constexpr Field<Table> keywords{"keywords"};            ///< the keywords are the keys
inline constexpr Field<Table> people{"people"};                ///< the names are the keys
inline constexpr Field<Table> placeNames{"place", "details"};  ///< a list, the broadest first
/// The users who like the asset. Their ids are the keys. A value is the time when the user liked
/// the asset, or true.
inline constexpr Field<Table> favorites{"favorites"};
/// The flags that users have given the asset: for each user's id, a record of `flag` and `date`.
inline constexpr Field<Table> reviews{"reviews"};
/// The duration in seconds, as a list of a numerator and a denominator.
inline constexpr Field<Table> videoDuration{"video", "duration"};
/// The link of the revision that this asset is a copy of.
inline constexpr Field<Text> copiedFrom{"copied_from_href"};

// Where the asset came from.
inline constexpr Field<Text> importedBy{"importSource", "importedBy"};  ///< a user's id
inline constexpr Field<Text> importedOnDevice{"importSource", "importedOnDevice"};
inline constexpr Field<Text> importTimestamp{"importSource", "importTimestamp"};
/// The times of the import and of each copy, separated by ":" and followed by ":X".
inline constexpr Field<Text> copyTimestamp{"importSource", "copyTimestamp"};
inline constexpr Field<Text> contentType{"importSource", "contentType"};
inline constexpr Field<Text> fileName{"importSource", "fileName"};
/// The path of the imported file, on the device that imported it.
inline constexpr Field<Text> importedFilePath{"importSource", "filePath"};
/// The URL of the imported photo in the photo library of the device that imported it.
inline constexpr Field<Text> importedAssetUrl{"importSource", "assetUrl"};
/// The folder of the imported file. It begins with "assets-library:" if an older release of the app
/// has imported the photo from the photo library.
inline constexpr Field<Text> importedFolder{"importSource", "folder"};
inline constexpr Field<double> fileSize{"importSource", "fileSize"};  ///< in bytes
/// When the file was created, in local time.
inline constexpr Field<Text> fileCreationDate{"importSource", "fileCreationDate"};
inline constexpr Field<Text> sha256{"importSource", "sha256"};
/// "lost" after a search that hasn't found the original, otherwise absent.
inline constexpr Field<Text> originalStatus{"importSource", "originalStatus"};
/// "video", or a kind of picture such as "jpeg" or "image".
inline constexpr Field<Text> subtype{"_serverProvidedMetadata", "subtype"};

/// A picture of the asset in one size, as this device has it in its cache.
struct Rendition {
  constexpr explicit Rendition(const char* name)
      : md5{"_localOnly", name, "md5"},
        size{"_localOnly", name, "size"},
        epoch{"_localOnly", name, "epoch"},
        revId{"_localOnly", name, "revId"},
        referenceWidth{"_localOnly", name, "referenceWidth"},
        referenceHeight{"_localOnly", name, "referenceHeight"},
        renditionId{"_localOnly", name, "renditionId"},
        zuUpdateRendition{"_localOnly", name, "zuUpdateRendition"},
        all{"_localOnly", name} {}
  /// The picture's key in the catalog's data cache. "missing" if this device can't provide the
  /// picture, and "unmade" if the picture has yet to be made.
  Field<Text> md5;
  Field<double> size;    ///< in bytes
  Field<int64_t> epoch;  ///< when the picture was last used; see catalog/ZuEpoch.h
  /// The id of the asset's revision that the picture shows. "pending" until the service has this
  /// revision.
  Field<Text> revId;
  /// The photo's width and height in full size, after cropping. The picture may be smaller.
  Field<double> referenceWidth;
  Field<double> referenceHeight;
  Field<Text> renditionId;         ///< the id that the service has for it
  Field<Table> zuUpdateRendition;  ///< `width` and `height` in which the service has to create it
  Field<Table> all;
};
inline constexpr Rendition thumbnail{"thumbnail"};
inline constexpr Rendition thumbnail2x{"thumbnail2x"};
inline constexpr Rendition preview{"preview"};
inline constexpr Rendition master{"master"};

/// The file of an original on this device.
struct OriginalFile {
  constexpr explicit OriginalFile(const char* name)
      : size{"_localOnly", name, "size"},
        epoch{"_localOnly", name, "epoch"},
        revId{"_localOnly", name, "revId"},
        isInCacheFolder{"_localOnly", name, "isInCacheFolder"},
        missingInZu{"_localOnly", name, "missingInZu"},
        zuUrl{"_localOnly", name, "zuUrl"},
        doNotBackUpFlagSet{"_localOnly", name, "doNotBackUpFlagSet"},
        all{"_localOnly", name} {}
  Field<double> size;
  Field<int64_t> epoch;
  Field<Text> revId;
  Field<bool> isInCacheFolder;  ///< so it may be purged
  Field<bool> missingInZu;      ///< the service had no original when it was asked
  Field<Text> zuUrl;            ///< the link under which the service had it
  Field<bool> doNotBackUpFlagSet;
  Field<Table> all;
};
inline constexpr OriginalFile original{"original"};
/// The path of the original on this device, or "missing".
inline constexpr Field<Text> originalFilePath{"_localOnly", "originalFilePath"};
/// The file of a newer master, which has replaced the first one on the service.
inline constexpr OriginalFile latestOriginal{"latestOriginal"};
inline constexpr Field<Text> latestOriginalFilePath{"_localOnly", "latestOriginal", "filePath"};

// The proxy: a smaller raw file that stands for the original.
inline constexpr Field<Text> proxyFilePath{"_localOnly", "proxy", "filePath"};
/// The link under which the service had the proxy.
inline constexpr Field<Text> proxyZuUrl{"_localOnly", "proxy", "zuUrl"};
inline constexpr Field<double> proxySize{"_localOnly", "proxy", "size"};
inline constexpr Field<int64_t> proxyEpoch{"_localOnly", "proxy", "epoch"};
/// The state of the search for a lost original: "original" until the search ends, then "mission
/// accomplished" or "situation hopeless".
inline constexpr Field<Text> recoveryEffort{"_localOnly", "recoveryEffort"};

// The state of the upload.
/// The id of the last revision that this device has created on the service.
inline constexpr Field<Text> centralRevisionId{"_zuCentralRevisionId"};
/// The id of the revision that last changed the photo's develop settings. "pending" until the
/// service has this revision, and "reverted" after the user has given up this device's settings.
inline constexpr Field<Text> devSettingsLastSetAtRev{"_localOnly", "devSettingsLastSetAtRev"};
/// The link of another asset's master, if the service has to copy it.
inline constexpr Field<Text> copyMasterFrom{"_localOnly", "copyMasterFrom"};
/// The state of an original that is uploaded in parts.
inline constexpr Field<Table> chunkedUpload{"_localOnly", "chunkedUpload"};
inline constexpr Field<Text> assemblyUrl{"_localOnly", "chunkedUpload", "assemblyUrl"};

/// Where this device has imported the original from: the path of a file, or a URL in the device's
/// photo library.
inline constexpr Field<Text> localUrl{"_localOnly", "localUrl"};
/// When the user has last imported the same original again on this device, in UTC.
inline constexpr Field<Text> importedAgain{"_localOnly", "importedAgain"};
inline constexpr Field<bool> isSelected{"_localOnly", "selected"};

/// A file of the asset on the service.
struct Link {
  constexpr explicit Link(const char* relation)
      : href{"_serverProvidedMetadata", "links", relation, "href"},
        invalid{"_serverProvidedMetadata", "links", relation, "invalid"},
        contentType{"_serverProvidedMetadata", "links", relation, "content_type"},
        all{"_serverProvidedMetadata", "links", relation} {}
  Field<Text> href;
  Field<bool> invalid;  ///< the file has to be sent again
  Field<Text> contentType;
  Field<Table> all;
};
inline constexpr Link thumbnailLink{"/rels/rendition_type/144h"};
inline constexpr Link thumbnail2xLink{"/rels/rendition_type/thumbnail2x"};
inline constexpr Link previewLink{"/rels/rendition_type/1024"};
inline constexpr Link hlsLink{"/rels/rendition_type/hls"};  ///< of a video, to be streamed
inline constexpr Link video720pLink{"/rels/rendition_type/720p"};
inline constexpr Link video360pLink{"/rels/rendition_type/360p"};
inline constexpr Link proxyLink{"/rels/proxy_type/2048"};
inline constexpr Link masterLink{"/rels/master"};
inline constexpr Link firstMasterLink{"/rels/first_master"};
inline constexpr Link latestRevisionLink{"/rels/latest_revision"};
/// The URL for the next revision, with "{revision_id}" in place of its id.
inline constexpr Field<Text> childRevisionTemplate{"_serverProvidedMetadata", "link_templates",
                                                   "/rels/child_revision", "href"};
/// The URL at which the service creates a proxy, with "{proxy_id}" in place of its id.
inline constexpr Field<Text> proxyTemplate{"_serverProvidedMetadata", "link_templates",
                                           "/rels/proxy_generate", "href"};

}  // namespace talvo::AssetFields
