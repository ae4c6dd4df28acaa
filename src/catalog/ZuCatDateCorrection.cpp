#include "catalog/ZuCatDateCorrection.h"

#include "catalog/CatalogDocuments.h"
#include "documents/AssetFields.h"
#include "util/LkDate.h"

namespace talvo {

namespace {

void checkDate(std::string_view date, const char* message) {
  if (date.empty()) throw Error("ZuCatalogService:" + std::string(message));
}

/// Returns the date and time without fractions of a second and without the time zone.
std::string clockOf(std::string_view stamp) {
  return std::string(LkDate::splitIso8601DateUptoSeconds(stamp).first);
}

/// Changes the capture dates of photos. `newDate` gets a photo's present date and returns the new
/// one, or std::nullopt to leave the photo as it is. All changes are one write, so that a retry
/// after a failure doesn't move any photo twice.
template <class F>
Running<void> correctP(Catalog& catalog, Table photoIds, F newDate) {
  Table edits;
  for (const Value& id : photoIds.items()) {
    const Table photo = co_await CatalogDocuments::documentP(catalog, Document::kAsset, id.text());
    const auto present = AssetFields::captureDate.in(photo);
    const std::optional<std::string> corrected = newDate(present.value_or(""));
    if (!corrected) continue;
    Table overlay;
    AssetFields::captureDate.set(overlay, *corrected);
    if (present && !AssetFields::originalCaptureDate.in(photo))
      AssetFields::originalCaptureDate.set(overlay, *present);
    edits.append(CatalogDocuments::editOf(Document::kAsset, id.text(), overlay));
  }
  co_await catalog.docStore().applyOverlaysP(edits);
}

}  // namespace

Running<void> ZuCatDateCorrection::correctCaptureDateP(Catalog& catalog, const Table& photoIds,
                                                       std::string_view captureDate) {
  checkDate(captureDate, "correctCaptureDateP: captureDate must be non-empty string");
  // A photo with an unreadable date would be missing in all views by days.
  if (!LkDate::addTimeInSeconds(clockOf(captureDate), 0))
    return Outcome::error("ZuCatalogService:correctCaptureDateP: the date can't be read");
  return correctP(catalog, photoIds, [date = std::string(captureDate)](std::string_view) {
    return std::optional(date);
  });
}

Running<void> ZuCatDateCorrection::correctCaptureDateForTrackP(Catalog& catalog,
                                                               const Table& photoIds,
                                                               std::string_view oldCaptureDate,
                                                               std::string_view newCaptureDate) {
  checkDate(oldCaptureDate,
            "correctCaptureDateForTrackP: old captureDate must be non-empty string");
  checkDate(newCaptureDate,
            "correctCaptureDateForTrackP: new captureDate must be non-empty string");
  auto seconds = LkDate::differenceInSeconds(clockOf(oldCaptureDate), clockOf(newCaptureDate));
  // Some cameras write dates such as "0000-00-00T00:00:00" or "2013-00-00T00:00:00".
  if (!seconds) return correctCaptureDateP(catalog, photoIds, newCaptureDate);
  return correctP(catalog, photoIds,
                  [seconds = *seconds](std::string_view date) -> std::optional<std::string> {
                    auto [clock, rest] = LkDate::splitIso8601DateUptoSeconds(date);
                    auto moved = LkDate::addTimeInSeconds(clock, seconds);
                    return moved ? std::optional(*moved + std::string(rest)) : std::nullopt;
                  });
}

}  // namespace talvo
