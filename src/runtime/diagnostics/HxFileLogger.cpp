#include "runtime/diagnostics/HxFileLogger.h"

#include "core/PercentEscapes.h"
#include "platform/Files.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"
#include "util/LkStringUtils.h"

namespace talvo::HxFileLogger {

namespace {

constexpr size_t kLongestName = 200;  // short enough for all file systems, with its ending

bool isHarmless(char c) { return LkStringUtils::isWordCharacter(c) || c == '.' || c == '-'; }

std::string folder() {
  return LkPathUtils::child(LkPathUtils::getStandardFilePath("caches"), "Logs");
}

}  // namespace

void writeLine(std::string_view fileName, std::string_view line) {
  LkFileUtils::mkdir(folder()).valuesOrThrow();
  auto file = Files::current().openToAppend(pathOf(fileName));
  file->write(std::string(line) + "\n");
}

std::string pathOf(std::string_view fileName) {
  std::string name = percentEscaped(fileName, isHarmless, HexDigits::upper);
  name.resize(std::min(name.size(), kLongestName));
  return LkPathUtils::child(folder(), name + ".log");
}

}  // namespace talvo::HxFileLogger
