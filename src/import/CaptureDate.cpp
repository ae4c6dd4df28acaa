#include "import/CaptureDate.h"

#include "core/LkLogging.h"
#include "core/LkTableUtils.h"
#include "util/LkDate.h"

namespace talvo {

namespace {

/// Converts a date such as "2013:05:06 12:34:56.25" to the format of documents. The numbers of the
/// day may also have dots or hyphens between them. Returns std::nullopt for any other text.
std::optional<std::string> parseCameraDate(const Value& text) {
  constexpr std::string_view kForm = "0000-00-00T00:00:00";
  if (!text.isText() || text.text().size() < kForm.size()) return std::nullopt;
  std::string date(text.text());
  for (size_t i : {4, 7})
    if (date[i] == ':' || date[i] == '.') date[i] = '-';
  date[10] = 'T';
  if (!LkDate::isLike(std::string_view(date).substr(0, kForm.size()), kForm) ||
      date.starts_with("0000-00-00"))
    return std::nullopt;
  // Some cameras write blanks after the fraction and the time zone.
  return date.substr(0, date.find_first_not_of(".0123456789+-:Z", kForm.size()));
}

}  // namespace

std::optional<std::string> CaptureDate::ofFile(const ImportItem& item, const Table& analysis) {
  if (analysis["fileCreationDate"].isNumber())
    return LkDate::formatDateTimeAsLocal(analysis["fileCreationDate"].number());
  if (item.inAppCameraTime) return LkDate::formatDateTimeAsLocal(*item.inAppCameraTime);
  return std::nullopt;
}

std::string CaptureDate::of(const ImportItem& item, const Table& analysis) {
  if (auto date = parseCameraDate(LkTableUtils::derefOpt(analysis, "{Exif}", "DateTimeOriginal")))
    return *date;
  if (analysis["creationDate"].isNumber())
    return LkDate::timeInIso8601Format(analysis["creationDate"].number(), /*isLocal=*/true);
  auto& log = LkLogging::log("HxImport");
  if (auto date = ofFile(item, analysis)) {
    log.info("import: dateTimeOriginal not found in file, using creation date '%s' instead: %s",
             *date, item.source().empty() ? "( no filepath )" : item.source());
    return *date;
  }
  constexpr const char* kNoDate = "0000-00-00T00:00:00";
  log.info("import: dateTimeOriginal not found in data, using timestamp '%s' instead", kNoDate);
  return kNoDate;
}

}  // namespace talvo
