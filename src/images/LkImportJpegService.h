#pragma once

// Analyses a photo or video that is about to be imported: reads its metadata and makes its
// renditions. import/HxImport.h turns the result into the fields of a document. Both functions
// block their thread, so they run on a worker.
//
// A request holds:
//   filePath         the file; not needed beside `originalData`
//   originalData     the file's bytes, if the caller has them
//   wantAutoCorrect  true to brighten a photo that came out dark or dull
//
// The answer holds:
//   PixelWidth, PixelHeight      of the upright picture
//   ContentType, fileSize        of the file
//   {Exif}                       DateTimeOriginal: "2013:05:06 12:34:56", in the camera's time
//   {IPTC}                       Keywords, a list; Description
//   thumbData, thumbnail2xData, previewData   JPEGs, see Renditions.h
// and of a photo
//   {Develop}                    the correction, if there was one; see DevelopSettings.h
//   originalData, sha256Hash     the bytes that were analysed, and their hash, unless the request
//                                had the bytes. Exactly these bytes are imported, since a memory
//                                card may fail at the next reading
// and of a video
//   duration                     in seconds, as a list: numerator and denominator
//   videoCodec, audioCodec, audioSampleRate, audioChannel
//
// Unknown fields are left out. Both functions raise an Error for a file that can't be read or
// decoded.

#include "images/TalImportVideo.h"

namespace talvo::LkImportJpegService {

/// The size limit of photos, in bytes. For a larger file, `analyzeImageData` raises the Error
/// "incompatibleFileSize" without reading it.
constexpr uint64_t kLargestPhoto = 200 << 20;

Table analyzeImageData(const Table& request);
using TalImportVideo::analyzeVideo;

}  // namespace talvo::LkImportJpegService
