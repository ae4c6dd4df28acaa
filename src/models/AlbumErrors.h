#pragma once

// The errors that the user sees if an album can't be created or changed.

#include "bridge/PendingErrors.h"

namespace talvo::AlbumErrors {

/// The screens that show the albums. The newer ones have their own queue of pending errors, in
/// which each kind of error has a code.
enum class Generation : uint8_t { classic, newer };

// Each of these functions returns a callback for `observeP`, which posts the right error if the
// change of an album fails.

using Report = std::function<void(const Outcome&)>;
Report postOnError(Generation generation, const PendingError& error, const char* code);
Report reportIfError_rename(const std::string& name, Generation generation);
Report reportIfError_createAlbum(const std::string& name);
/// Returns a callback that posts an error if photos couldn't be added to a new album.
Report reportIfError_addAssets();
Report reportIfError_enableSharing(Generation generation = Generation::newer);
Report reportIfError_disableSharing(Generation generation);
Report reportIfError_changeSetting(Generation generation);

}  // namespace talvo::AlbumErrors
