#pragma once

// Data blobs hold binary data, such as photos, renditions and the bodies of requests. Copies of a
// blob share their bytes, even on other threads. The bytes are released with the last copy.
//
// The class `DataBlob` is in core/PlainValues.h. Call its `close` as soon as a blob is no longer
// needed.

#include "core/Outcome.h"
#include "core/PlainValues.h"

namespace talvo::LkData {

inline Ref<DataBlob> make(std::string bytes) { return talvo::make<DataBlob>(std::move(bytes)); }
inline Ref<DataBlob> make(const DataBlob& data) { return talvo::make<DataBlob>(data.bytes()); }

inline bool isData(const Value& value) noexcept { return value.as<DataBlob>() != nullptr; }
/// Returns the size in bytes; 0 if the value isn't a blob, even for a text.
size_t length(const Value& value);

/// Returns the contents of a file; null if it can't be read. Files on the app's own disk, and very
/// large files, are mapped into memory, so that the disk is only read as the bytes are used. Other
/// files are read immediately, because their disk may be removed.
Ref<DataBlob> memoryMappedContentsOfFile(const std::string& path);
/// Saves the blob under the given path, or under a similar unused name if a file exists there.
/// Returns the path that was used.
Outcome saveToUniquelyNamedFile(const DataBlob& data, const std::string& path);

/// Returns a digest in lower-case hexadecimal. For the algorithms, see HxDigest.h.
std::string digest(std::string_view bytes, std::string_view algorithm);
inline std::string digest(const DataBlob& data, std::string_view algorithm) {
  return digest(data.view(), algorithm);
}

}  // namespace talvo::LkData
