/*
 * Turns an item to import into metadata, and that metadata into the fields of an asset's document.
 * An item without a library URL is analysed directly from its path or bytes; an item with one is
 * first requested from the photo library, whose answer supplies a copied file or bytes and later
 * fills gaps in the result. The analysis turns disk, memory and decoding exceptions into error
 * outcomes. Its table is then the input of the conversion, which awaits nothing and derives
 * missing names and content types from each other.
 */
#include "import/HxImport.h"

#include "core/LkTableUtils.h"
#include "images/LkImageImportUtils.h"
#include "images/LkImportJpegService.h"
#include "images/LkImportUtils.h"
#include "images/Picture.h"
#include "import/CaptureDate.h"
#include "media/LkAssetsLibraryImportService.h"
#include "platform/Files.h"
#include "runtime/HxRatio.h"
#include "runtime/HxZString.h"
#include "util/HxDigest.h"
#include "util/LkDate.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

/// Analyses a file or, if `original` is given, its bytes. Adds the digest, the bytes and the
/// creation date where the analysis in images/ leaves them out.
Outcome analyze(const ImportItem& item, const std::string& path, const Value& original,
                bool wantsAutoCorrect) try {
  const Table request{
      {"filePath", path}, {"originalData", original}, {"wantAutoCorrect", wantsAutoCorrect}};
  // An item given only as bytes has neither path nor URL, so this is empty and the bytes decide
  // whether it is a video. With a name, the name alone decides, even if there are bytes.
  const std::string& name = path.empty() ? item.assetUrl : path;
  const auto* data = original.as<DataBlob>();
  // Bytes may come without a name.
  const bool isVideo = name.empty() && data ? !Picture::isPicture(data->view())
                                            : LkImageImportUtils::isVideoFilePath(name);
  Table analysis = isVideo ? TalImportVideo::analyzeVideo(request)
                           : LkImportJpegService::analyzeImageData(request);
  if (analysis["originalData"].isAbsent()) analysis.set("originalData", original);
  // Bytes take precedence over the path, which may be only a name when they are given. Without
  // bytes, the path must lead to a readable file.
  if (analysis["sha256Hash"].isAbsent())
    analysis.set("sha256Hash", (data ? HxDigest::digest(data->view(), "SHA256")
                                     : HxDigest::digestFile(path, "SHA256"))
                                   .hex);
  // The memory card may be removed before the photo is added, so the date is read now.
  if (!item.filePath.empty())
    if (auto attributes = LkFileUtils::fileAttributesAtPath(item.filePath))
      if (attributes->fileCreationDate)
        analysis.set("fileCreationDate", *attributes->fileCreationDate);
  return Outcome::data(analysis);
} catch (const DiskError& error) {
  return Outcome::error(error.message(), HxImport::kUnreadable);
} catch (const std::bad_alloc&) {
  // Like a disk error, this says nothing about whether the file itself is valid, so it gets the
  // same second value. The errors below go without it, which lets callers tell them apart.
  return Outcome::error("There is not enough memory", HxImport::kUnreadable);
} catch (const Error& error) {
  return Outcome::error(error.message());
}

/// Returns a text from outside as valid UTF-8, or an absent value if `value` isn't a text.
Value toUtf8Text(const Value& value) {
  return value.isText() ? Value(LkStringUtils::toUtf8(value.text())) : Value();
}

// Parameters after a semicolon are cut off before the comparison: "image/png; q=1" becomes
// "image/png" and gives ".png". Without a semicolon, `find` returns npos and the whole text is
// compared. An empty or unlisted type keeps ".jpg".
std::string placeholderName(std::string_view contentType) {
  constexpr std::pair<std::string_view, const char*> kExtensions[] = {
      {"image/png", ".png"},       {"image/tiff", ".tif"},
      {"image/dng", ".dng"},       {"image/heic", ".heic"},
      {"video/mp4", ".mp4"},       {"video/mpeg", ".mpeg"},
      {"video/quicktime", ".mov"}, {"application/octet-stream", ".raw"}};
  const char* extension = ".jpg";
  for (const auto& [type, known] : kExtensions)
    if (contentType.substr(0, contentType.find(';')) == type) extension = known;
  return HxZString::fromZString("$$$/Import/PhotoPlaceholderFilename=Zorva_Talvo_Photo_^1^2",
                                LkDate::dateInIso8601Format({}, /*isLocal=*/true), extension);
}

}  // namespace

// The item is taken by value so that it lives in the coroutine's frame and is still valid after
// the `co_await`.
Promise<Table> HxImport::analyzeAssetMapper(ImportItem item) {
  if (item.assetUrl.empty())
    co_return analyze(item, item.filePath, Value(item.originalData), item.wantsAutoCorrect);
  const Table asset = co_await LkAssetsLibraryImportService::makeAssetDataRequestP(item.assetUrl);
  const Value &copy = asset["alreadyCopiedPath"], &original = asset["originalData"];
  // Either one is enough: a copy is read from its path, while bytes are analysed with the URL as
  // their name.
  if (copy.isAbsent() && original.isAbsent()) co_return Outcome::error("could not copy asset");
  const Outcome result = analyze(item, copy.isText() ? copy.toText() : item.assetUrl, original,
                                 item.wantsAutoCorrect || asset["wantAutoCorrect"].isTrue());
  if (!result.isData()) {
    // The caller gets only the error and never learns the copy's path, so the copy has to be
    // deleted here. The result of the removal is ignored so that the analysis error is the one
    // reported.
    if (copy.isText()) (void)LkFileUtils::remove(copy.toText());
    co_return result;
  }
  Table analysis = result[0].table();
  // Only gaps are filled, so values read from the original win over those of the library. This
  // also hands `alreadyCopiedPath` on to the caller, who then owns the copy.
  for (auto [key, value] : asset)
    if (analysis[key].isAbsent()) analysis.set(key, value);
  co_return analysis;
}

Table HxImport::convertAnalysisInfo(const ImportItem& item, const Table& analysis) {
  const bool isFile = !item.filePath.empty();
  // The name comes from the first source that has one: the item's path ("/card/7.png" gives
  // "7.png"), then the two names in the analysis, and finally the placeholder.
  Value fileName = isFile ? Value(LkPathUtils::leafName(item.filePath)) : analysis["fileName"];
  if (fileName.isAbsent()) fileName = analysis["originalFilename"];
  Value contentType = analysis["ContentType"];
  // This has to happen before the placeholder is made, because the placeholder's extension depends
  // on the content type. With neither a name nor a type, the type stays unset and the placeholder
  // ends in ".jpg".
  if (!contentType.isText() && fileName.isText())
    contentType = Value(LkImportUtils::contentTypeForFilePath(fileName.text()));
  if (!fileName.isText()) fileName = placeholderName(contentType.textOrEmpty());
  // The conversion to UTF-8 may change a path, so `folder` and `filePath` may not lead back to the
  // file; `localUrl` below does.
  const Value folder = isFile ? toUtf8Text(Value(LkPathUtils::parent(item.filePath))) : Value();

  Table fields{
      {"width", analysis["PixelWidth"]},
      {"height", analysis["PixelHeight"]},
      {"captureDate", CaptureDate::of(item, analysis)},
      {"caption", toUtf8Text(LkTableUtils::derefOpt(analysis, "{IPTC}", "Description"))},
      {"develop", analysis["{Develop}"]},
      // The exact path, with which the file can be found again.
      {"_localOnly", Table{{"localUrl", item.source().empty() ? Value() : Value(item.source())}}},
      {"importSource", Table{{"contentType", contentType},
                             {"folder", folder},
                             {"folderPath", folder},
                             {"filePath", isFile ? toUtf8Text(Value(item.filePath)) : Value()},
                             {"assetUrl", item.assetUrl.empty() ? Value() : Value(item.assetUrl)},
                             {"fileSize", analysis["fileSize"]},
                             {"sha256", analysis["sha256Hash"]},
                             {"type", item.inAppCameraTime ? Value("inAppCamera") : Value()},
                             {"fileCreationDate", CaptureDate::ofFile(item, analysis)},
                             {"fileName", toUtf8Text(fileName)}}}};
  if (Value keywords = LkTableUtils::derefOpt(analysis, "{IPTC}", "Keywords"); keywords.isTable()) {
    // The list becomes a set whose keys are the keywords, so duplicates collapse: "sea", "sun",
    // "sea" gives two entries. Entries that aren't texts are skipped.
    Table set;
    for (auto [index, keyword] : keywords.table())
      if (keyword.isText()) set.set(toUtf8Text(keyword), true);
    fields.set("keywords", set);
  }
  // Only a duration in table form adds the video fields. Without it, the codecs and audio values
  // are left out as well.
  if (const Value& duration = analysis["duration"]; duration.isTable()) {
    fields.set("video", Table{{"duration", HxRatio::reduce(duration.table())},
                              {"audioCodec", analysis["audioCodec"]},
                              {"audioSampleRate", analysis["audioSampleRate"]},
                              {"videoCodec", analysis["videoCodec"]},
                              {"audioChannel", analysis["audioChannel"]}});
  }
  // A name of nothing but blanks counts as none, and the timestamp is set only together with a
  // name.
  if (std::string event = LkStringUtils::trim(item.eventName); !event.empty()) {
    fields.set("eventName", event);
    fields.set("eventTimestamp", LkDate::timeInIso8601Format());
  }
  return fields;
}

}  // namespace talvo
