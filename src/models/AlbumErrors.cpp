/*
 * Turns the failed outcome of an album change into an error that the user sees. The returned
 * callbacks ignore success; on failure they hand a title, a message and a code to `post`, which
 * picks the queue by the generation of the screens. Failures with one fixed text go through
 * `postOnError`, while renaming, creating and unsharing look at the outcome's message first.
 */
#include "models/AlbumErrors.h"

#include "runtime/HxZString.h"

namespace talvo {

namespace {

using AlbumErrors::Generation;
using HxZString::fromZString;

// Takes the error by value, because it fills in the code and the album title on its own copy.
void post(Generation generation, PendingError error, const char* code,
          const std::string& albumTitle = "") {
  // The classic queue gets the error as it came: the code and the album title are dropped here.
  if (generation == Generation::classic) return TalErrors::post(error);
  error.errorCode = code;
  error.albumTitle = albumTitle;
  TalvoErrors::post(error);
}

// The name takes the place of ^1 in the message.
PendingError nameTakenError(const Value& name) {
  return {
      .title = fromZString("$$$/CreateAlbum/AlbumExistsError/Title=Album Already Exists"),
      .message = fromZString(
          "$$$/CreateAlbum/AlbumExistsError/Message=An album named ^[^1^] already exists.", name)};
}

}  // namespace

AlbumErrors::Report AlbumErrors::postOnError(Generation generation, const PendingError& error,
                                             const char* code) {
  // Copies what it captures, since the callback runs after this function has returned. Of the code
  // only the pointer is copied, so callers must pass text that lives on, such as a literal.
  return [=](const Outcome& outcome) {
    if (outcome.isError()) post(generation, error, code);
  };
}

AlbumErrors::Report AlbumErrors::reportIfError_rename(const std::string& name,
                                                      Generation generation) {
  return [=](const Outcome& outcome) {
    if (!outcome.isError()) return;
    // The outcome's message tells a name clash from other failures. The name in the text then
    // comes from the outcome's second value, while the album title is the name that was asked for.
    if (outcome.message() == "NameExists")
      return post(generation, nameTakenError(outcome[1]), "rename_album_already_exists_error",
                  name);
    post(
        generation,
        {.title = fromZString("$$$/AlbumInfo/RenameError/Title=Couldn't Rename Album"),
         .message = fromZString(
             "$$$/AlbumInfo/RenameError/Message=Something went wrong when renaming this album. Please check your network connection or try again later.")},
        "rename_cant_rename_error", name);
  };
}

AlbumErrors::Report AlbumErrors::reportIfError_createAlbum(const std::string& name) {
  return [name](const Outcome& outcome) {
    if (!outcome.isError()) return;
    // Unlike for a rename, the text shows the requested name. Other failures, such as InvalidName
    // for an empty name, get the general error below.
    if (outcome.message() == "NameExists")
      return post(Generation::newer, nameTakenError(name), "create_album_already_exists_error",
                  name);
    post(
        Generation::newer,
        {.title = fromZString("$$$/CreateAlbum/Error/Title=Error"),
         .message = fromZString(
             "$$$/CreateAlbum/Error/Message=There was a problem creating the album. Please try again.")},
        "create_album_error", name);
  };
}

AlbumErrors::Report AlbumErrors::reportIfError_addAssets() {
  return postOnError(
      Generation::newer,
      {.title = fromZString("$$$/CreateAlbum/AddPhotosError/Title=Couldn't Add Photos"),
       .message = fromZString(
           "$$$/CreateAlbum/AddPhotosError/Message=Something went wrong when adding photos to this album. Please try again.")},
      "album_add_assets_error");
}

AlbumErrors::Report AlbumErrors::reportIfError_enableSharing(Generation generation) {
  return postOnError(
      generation,
      {.title = fromZString("$$$/AlbumShare/ShareError/Title=Couldn't Share Album"),
       .message = fromZString(
           "$$$/AlbumShare/ShareError/Message=Something went wrong when sharing this album. Please check your network connection, or try again later.")},
      "album_share_error");
}

AlbumErrors::Report AlbumErrors::reportIfError_disableSharing(Generation generation) {
  return [generation](const Outcome& outcome) {
    // An album that isn't shared is already in the state the user wants, so this failure stays
    // silent.
    if (!outcome.isError() || outcome.message() == "album is not shared") return;
    post(
        generation,
        {.title = fromZString("$$$/AlbumShare/UnshareError/Title=Couldn't Turn Off Album Sharing"),
         .message = fromZString(
             "$$$/AlbumShare/UnshareError/Message=Something went wrong when trying to turn off sharing for this album. Please check your network connection, or try again later.")},
        "");
  };
}

AlbumErrors::Report AlbumErrors::reportIfError_changeSetting(Generation generation) {
  // Newer screens get an empty code here, and an empty album title too, as `postOnError` passes
  // none.
  return postOnError(
      generation,
      {.title =
           fromZString("$$$/AlbumShare/ToggleDownloadError/Title=Couldn't Change Album Setting"),
       .message = fromZString(
           "$$$/AlbumShare/ToggleDownloadError/Message=Something went wrong when updating this shared album. Please check your network connection, or try again later.")},
      "");
}

}  // namespace talvo
