/*
 * Runs both exports through one path: parse the edits, decode the original, edit the pixels,
 * encode them, then put the metadata of the original and the document's caption and date into the
 * new JPEG.
 */
#include "images/LkExportJpegServiceNativeImp.h"

#include "images/DevelopSettings.h"
#include "images/Jpeg.h"
#include "platform/Files.h"
#include "util/LkFileUtils.h"

namespace talvo::LkExportJpegServiceNativeImp {

namespace {

std::string render(const std::string& originalPath, const Photo& photo) {
  // Parsed before the file is read, so unknown edits fail without any reading.
  const DevelopSettings settings = DevelopSettings::of(photo.develop);
  const std::string bytes = Files::current().read(originalPath);
  const Picture picture(bytes);
  return picture.withMetadata(
      Jpeg::encode(settings.applyTo(picture.pixels()), Jpeg::kExportQuality),
      {.description = photo.caption, .captureDate = photo.captureDate});
}

}  // namespace

void renderToFile(const std::string& destination, const std::string& originalPath,
                  const Photo& photo) {
  // The argument is rendered completely before the call, so a failure while rendering leaves
  // `destination` untouched.
  LkFileUtils::replaceFile(destination, render(originalPath, photo)).valuesOrThrow();
}

Ref<DataBlob> renderToData(const std::string& originalPath, const Photo& photo) {
  return make<DataBlob>(render(originalPath, photo));
}

}  // namespace talvo::LkExportJpegServiceNativeImp
