#include "models/AlbumErrors.h"

#include "runtime/HxZString.h"

namespace talvo {

using HxZString::fromZString;

void AlbumErrors::post(Generation generation, PendingError error, const char* code,
                       const std::string& albumTitle) {
  if (generation == Generation::classic) return TalErrors::post(error);
  error.errorCode = code;
  error.albumTitle = albumTitle;
  TalvoErrors::post(error);
}

PendingError AlbumErrors::createError() {
  return {
      .title = fromZString("$$$/CreateAlbum/Error/Title=Error"),
      .message = fromZString(
          "$$$/CreateAlbum/Error/Message=There was a problem creating the album. Please try again.")};
}

PendingError AlbumErrors::nameTakenError(const Value& name) {
  return {
      .title = fromZString("$$$/CreateAlbum/AlbumExistsError/Title=Album Already Exists"),
      .message = fromZString(
          "$$$/CreateAlbum/AlbumExistsError/Message=An album named ^[^1^] already exists.", name)};
}

PendingError AlbumErrors::addError() {
  return {
      .title = fromZString("$$$/Album/AddPhotos/Error/Title=Add Photos Error"),
      .message = fromZString(
          "$$$/Album/AddPhotos/Error/Message=An error occurred while adding photos. Please try again.")};
}

PendingError AlbumErrors::shareError() {
  return {
      .title = fromZString("$$$/AlbumShare/ShareError/Title=Couldn't Share Album"),
      .message = fromZString(
          "$$$/AlbumShare/ShareError/Message=Something went wrong when sharing this album. Please check your network connection, or try again later.")};
}

}  // namespace talvo
