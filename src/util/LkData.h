#pragma once

// Data blobs: photos, renditions, bodies of requests on their way through the system. A blob shares
// its bytes with its copies, on any thread; they are released with the last one.
//
// `DataBlob` itself is in core/PlainValues.h. Whoever is done with a blob calls its `close`.

#include "core/Outcome.h"
#include "core/PlainValues.h"

namespace talvo::LkData {

inline Ref<DataBlob> make(std::string bytes) { return talvo::make<DataBlob>(std::move(bytes)); }
inline Ref<DataBlob> make(const DataBlob& data) { return talvo::make<DataBlob>(data.bytes()); }

inline bool isData(const Value& value) noexcept { return value.as<DataBlob>() != nullptr; }
/// In bytes; 0 for anything that is no blob, texts included.
size_t length(const Value& value);

/// The contents of a file, read from the disk only as they are used. Null when it can't be read.
Ref<DataBlob> memoryMappedContentsOfFile(const std::string& path);
/// Gives the path that was written: the given one, or a free variant of it.
Outcome saveToUniquelyNamedFile(const DataBlob& data, const std::string& path);

/// In lower-case hexadecimal. The algorithms are those of HxDigest.h.
std::string digest(std::string_view bytes, std::string_view algorithm);
inline std::string digest(const DataBlob& data, std::string_view algorithm) {
  return digest(data.view(), algorithm);
}

}  // namespace talvo::LkData
