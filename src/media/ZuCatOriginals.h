#pragma once

// Originals: the files of photos and videos as they were taken. A photo that was edited elsewhere
// may have two of them: the first one, as it was imported, and the latest. What this device doesn't
// have is downloaded and kept.

#include "catalog/PhotoFiles.h"

namespace talvo::ZuCatOriginals {

using PhotoFiles::Where;

/// Whether the latest original is to be had, as far as the photo's document knows.
bool originalAvailable(const Table& photo, Where where = Where::anywhere);
/// Absent without an id.
Promise<Value> originalAvailableP(Catalog& catalog, std::string_view photoId,
                                  Where where = Where::anywhere);

/// The latest original. Who reads the file locks it (HxZuFileLock.h).
PhotoFiles::Wanted originalDataPathP(Catalog& catalog, std::string_view photoId,
                                     Where where = Where::anywhere);
Promise<Ref<DataBlob>> originalDataP(Catalog& catalog, std::string_view photoId);
/// The first one.
PhotoFiles::Wanted baseOriginalDataPathP(Catalog& catalog, std::string_view photoId);
Promise<Ref<DataBlob>> baseOriginalDataP(Catalog& catalog, std::string_view photoId);

/// The first one was lost before it was sent, and is there again at that path (import finds this
/// out by itself). Sync takes it from there.
Running<void> recoverOriginalP(Catalog& catalog, std::string_view photoId, std::string_view path);

}  // namespace talvo::ZuCatOriginals
