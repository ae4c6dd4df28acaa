#pragma once

// Looks at a photo of any format, or a video, that is about to be imported: what its file says, and
// the renditions in which the app will show it. import/HxImport.h makes a document's fields of
// that. It keeps its thread busy.
//
// A request holds:
//   filePath         the file; not needed beside `originalData`
//   originalData     the file's bytes, if the caller has them
//   wantAutoCorrect  true to brighten a photo that came out dark or dull
//
// The answer holds:
//   PixelWidth, PixelHeight      as one sees it, upright
//   ContentType, fileSize        of the file
//   {Exif}                       DateTimeOriginal: "2013:05:06 12:34:56", in local time
//   {IPTC}                       Keywords, a list; Description
//   thumbData, thumbnail2xData, previewData   JPEGs, see Renditions.h
// and of a photo
//   {Develop}                    how it was corrected, if it was; see DevelopSettings.h
//   originalData, sha256Hash     the bytes that were looked at, unless the request had them: they
//                                have to be what is stored, and a card may fail any time
// and of a video
//   duration                     numerator and denominator of its seconds
//   videoCodec, audioCodec, audioSampleRate, audioChannel
//
// What isn't known is left out. Both raise an Error for a file that can't be read or shown.

#include "images/TalImportVideo.h"

namespace talvo::LkImportJpegService {

/// A larger photo isn't imported, nor even read: "incompatibleFileSize".
constexpr uint64_t kLargestPhoto = 200 << 20;

Table analyzeImageData(const Table& request);
using TalImportVideo::analyzeVideo;

}  // namespace talvo::LkImportJpegService
