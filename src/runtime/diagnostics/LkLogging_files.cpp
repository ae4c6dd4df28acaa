/*
 * Makes logs whose messages go to a file by way of HxFileLogger, each with the time and the level
 * in front. The file's name is worked out anew for every message, so a dated log moves on to
 * another file as soon as its date text changes.
 */
#include "runtime/diagnostics/LkLogging_files.h"

#include <ctime>

#include "core/Format.h"
#include "core/Universe.h"
#include "runtime/diagnostics/HxFileLogger.h"
#include "util/LkDate.h"

namespace talvo {

namespace {

std::string today(const std::string& pattern) {
  const LkDate::Components now = LkDate::currentDateTimeInLocalizedComponents();
  std::tm date{};
  date.tm_year = now.year - 1900;
  date.tm_mon = now.month - 1;
  date.tm_mday = now.day;
  date.tm_hour = now.hour;
  date.tm_min = now.minute;
  date.tm_sec = now.second;
  timegm(&date);  // finds the day of the week
  char text[100];
  // strftime returns 0 when the result and its final zero don't fit into the buffer, and the text
  // is then empty.
  return {text, std::strftime(text, sizeof text, pattern.c_str(), &date)};
}

Log& makeLogWithFile(std::string_view name, std::function<std::string()> fileName) {
  return LkLogging::makeLog(name, [fileName = std::move(fileName)](const Log&, Log::Level level,
                                                                   std::string_view message) {
    Universe::guarded("a log with a file", [&] {
      HxFileLogger::writeLine(fileName(), LkDate::timeInIso8601Format() + "\t" +
                                              std::string(LkLogging::nameOf(level)) + "\t" +
                                              std::string(message));
    });
  });
}

}  // namespace

Log& LkLogging::makeDefaultLogWithFile(std::string_view name, std::string_view fileName) {
  return makeLogWithFile(name, [fileName = std::string(fileName)] { return fileName; });
}

Log& LkLogging::makeDatedLogWithFile(std::string_view name, std::string_view fileName,
                                     std::string_view datePattern) {
  return makeLogWithFile(name,
                         [fileName = std::string(fileName), pattern = std::string(datePattern)] {
                           // The file name is itself the format: "sync-%s" with the pattern "%H"
                           // gives "sync-09" from nine to ten in the morning.
                           return formatText(fileName, today(pattern));
                         });
}

}  // namespace talvo
