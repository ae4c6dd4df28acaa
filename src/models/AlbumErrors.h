#pragma once

// What the user is told when an album can't be made or changed.

#include "bridge/PendingErrors.h"

namespace talvo::AlbumErrors {

/// Who shows the albums. The newer screens have their own queue of pending errors, with a code for
/// each kind of failure.
enum class Generation : uint8_t { classic, newer };

void post(Generation generation, PendingError error, const char* code,
          const std::string& albumTitle = "");
/// To observe a promise with: posts the error if it fails.
inline auto postOnError(Generation generation, const PendingError& error, const char* code) {
  return [=](const Outcome& outcome) {
    if (outcome.isError()) post(generation, error, code);
  };
}

// Each of these gives what posts the error of a change, if that has failed: to observe its promise
// with.

using Report = std::function<void(const Outcome&)>;
Report reportIfError_rename(const std::string& name, Generation generation = Generation::newer);
Report reportIfError_createAlbum(const std::string& name);
/// Of photos for an album that has just been made.
Report reportIfError_addAssets();
Report reportIfError_enableSharing(Generation generation = Generation::newer);
Report reportIfError_disableSharing(Generation generation = Generation::newer);
Report reportIfError_changeSetting(Generation generation = Generation::newer);

PendingError createError();
PendingError renameError();
PendingError nameTakenError(const Value& name);
PendingError addError();
PendingError shareError();

}  // namespace talvo::AlbumErrors
