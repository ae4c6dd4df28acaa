#pragma once

// Provides originals: the files of photos and videos as they were taken. If somebody edited the
// file elsewhere, a photo has two of them: the base original, as it was imported, and the latest
// one. An original that this device doesn't have is downloaded and stored.

#include "catalog/PhotoFiles.h"

namespace talvo::ZuCatOriginals {

using PhotoFiles::Where;

/// Whether the latest original can be provided, according to the photo's document. With
/// `Where::onDevice`, only a file on this device counts.
bool originalAvailable(const Table& photo, Where where = Where::anywhere);
/// Resolves with whether the latest original of the photo with this id can be provided; see
/// `originalAvailable`. Resolves with an absent value if the id is empty.
Promise<Value> originalAvailableP(Catalog& catalog, std::string_view photoId,
                                  Where where = Where::anywhere);

/// Returns whether there is room to download the photo's original. While it's being stored, it's on
/// the disk twice.
bool hasRoomFor(Catalog& catalog, const Table& photo);

/// Returns the path of the latest original, after downloading it if necessary. Lock the file while
/// you read it (HxZuFileLock.h).
PhotoFiles::RequestedFile originalDataPathP(Catalog& catalog, std::string_view photoId,
                                            Where where = Where::anywhere);
/// Resolves with the bytes of the latest original.
Promise<Ref<DataBlob>> originalDataP(Catalog& catalog, std::string_view photoId);
/// Returns the path of the base original, after downloading it if necessary.
PhotoFiles::RequestedFile baseOriginalDataPathP(Catalog& catalog, std::string_view photoId);
/// Resolves with the bytes of the base original.
Promise<Ref<DataBlob>> baseOriginalDataP(Catalog& catalog, std::string_view photoId);

/// Call this when the base original was lost before its upload, and the file is available again at
/// this path. The next sync copies the file from there. (An import restores a lost original by
/// itself.)
Running<void> recoverOriginalP(Catalog& catalog, std::string_view photoId, std::string_view path);

}  // namespace talvo::ZuCatOriginals
