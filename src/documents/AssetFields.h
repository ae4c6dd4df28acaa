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
inline constexpr Field<Table> placeNames{"place", "details"};  ///< the broadest first
/// Whose favorite the asset is: users' ids as keys, with the time or true as values.
inline constexpr Field<Table> favorites{"favorites"};
inline constexpr Field<Table> reviews{"reviews"};
/// The duration in seconds: a numerator and a denominator.
inline constexpr Field<Table> videoDuration{"video", "duration"};
inline constexpr Field<Text> copiedFrom{"copied_from_href"};

// Where the asset came from.
inline constexpr Field<Text> importedBy{"importSource", "importedBy"};  ///< a user's id
inline constexpr Field<Text> importedOnDevice{"importSource", "importedOnDevice"};
inline constexpr Field<Text> importTimestamp{"importSource", "importTimestamp"};
inline constexpr Field<Text> copyTimestamp{"importSource", "copyTimestamp"};
inline constexpr Field<Text> contentType{"importSource", "contentType"};
inline constexpr Field<Text> fileName{"importSource", "fileName"};
/// Where the original was on the device that imported it: a file, or an asset of its photo library.
inline constexpr Field<Text> importedFilePath{"importSource", "filePath"};
inline constexpr Field<Text> importedAssetUrl{"importSource", "assetUrl"};
inline constexpr Field<double> fileSize{"importSource", "fileSize"};                ///< in bytes
inline constexpr Field<Text> fileCreationDate{"importSource", "fileCreationDate"};  ///< local
inline constexpr Field<Text> sha256{"importSource", "sha256"};
inline constexpr Field<Text> originalStatus{"importSource", "originalStatus"};  ///< "lost", or none
inline constexpr Field<Text> subtype{"_serverProvidedMetadata", "subtype"};     ///< "jpeg", "video"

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
  /// Its key in the catalog's data cache; "missing", or "unmade" if it has yet to be made.
  Field<Text> md5;
  Field<double> size;    ///< in bytes
  Field<int64_t> epoch;  ///< the generation of the cache in which it was used last
  Field<Text> revId;     ///< the revision that it shows; "pending" before the service has it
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

/// The proxy, a smaller raw file that stands for the original, and its link on the service.
inline constexpr Field<Text> proxyFilePath{"_localOnly", "proxy", "filePath"};
inline constexpr Field<Text> proxyZuUrl{"_localOnly", "proxy", "zuUrl"};
inline constexpr Field<double> proxySize{"_localOnly", "proxy", "size"};
inline constexpr Field<int64_t> proxyEpoch{"_localOnly", "proxy", "epoch"};
/// The search for a lost original: "original" while it goes on, then how it has ended.
inline constexpr Field<Text> recoveryEffort{"_localOnly", "recoveryEffort"};

// The state of the upload.
/// The id of the last revision that this device has created on the service.
inline constexpr Field<Text> centralRevisionId{"_zuCentralRevisionId"};
/// The revision that last changed the settings, and that the renditions show; "pending" before the
/// service has it.
inline constexpr Field<Text> devSettingsLastSetAtRev{"_localOnly", "devSettingsLastSetAtRev"};
/// The link of another asset's master, if the service has to copy it.
inline constexpr Field<Text> copyMasterFrom{"_localOnly", "copyMasterFrom"};
/// The state of an original that is uploaded in parts.
inline constexpr Field<Table> chunkedUpload{"_localOnly", "chunkedUpload"};
inline constexpr Field<Text> assemblyUrl{"_localOnly", "chunkedUpload", "assemblyUrl"};

/// The address of the imported photo in the device's own photo library.
inline constexpr Field<Text> localUrl{"_localOnly", "localUrl"};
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
