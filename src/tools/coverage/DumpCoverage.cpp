#include "tools/coverage/DumpCoverage.h"

#include <algorithm>

#include "core/ModuleRegistry.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "tools/coverage/ObLuaCoverage.h"
#include "util/LkDate.h"
#include "util/LkFileUtils.h"
#include "util/LkIdGenerator.h"

namespace talvo {

std::string DumpCoverage::printLineCoverageData(const FileCoverage& coverage) {
  std::string text;
  for (auto& [file, lines] : coverage) {
    std::string_view name = file;
    for (auto& [line, _] : lines) {
      text += std::string(name) + ":" + std::to_string(line) + "\n";
      name = {};
    }
  }
  return text;
}

Outcome DumpCoverage::writeCoverageLog(const std::string& path, const FileCoverage& coverage) {
  return LkFileUtils::replaceFile(path, printLineCoverageData(coverage));
}

Outcome DumpCoverage::updateCoverageLog(const CoverageResults& results, const std::string& path,
                                        std::string_view header) {
  if (results.mode() == CoverageResults::Mode::none) return Outcome::data(true);
  auto print = [](std::string_view line) { Universe::current().process().print(line); };
  print("Start flushing coverage data to lcr files.");
  std::string text;
  if (LkFileUtils::exists(path)) {
    Outcome before = LkFileUtils::readFile(path);
    if (!before.isData()) return before;
    text = before[0].text();
  }
  if (!header.empty()) text.append(header) += '\n';
  if (results.mode() == CoverageResults::Mode::instruction) {
    LuaCoverage::iterateInstructionCoverageData(results, [&](int64_t hash, int base, int offset) {
      text +=
          std::to_string(hash) + ":" + std::to_string(base) + "+" + std::to_string(offset) + "\n";
    });
  } else {
    FileCoverage coverage;
    LuaCoverage::transformCoverageLines(results, coverage);
    text += printLineCoverageData(coverage);
  }
  // All of it or nothing: a record that is cut off would name another line.
  Outcome written = LkFileUtils::replaceFile(path, text);
  print(written.isData() ? "Done flushing coverage."
                         : "Error opening scan file: \t" + written.message());
  return written;
}

Outcome SetupCoverage::dumpCoverage(const std::string& folder) {
  constexpr size_t kTimeOfDay = 11;  // in 2026-06-12T14:03:05
  std::string time = LkDate::timeInIso8601Format({}, /*isLocal=*/true).substr(kTimeOfDay, 8);
  std::ranges::replace(time, ':', '.');
  return DumpCoverage::updateCoverageLog(
      ObLuaCoverage::currentResults(), folder + "/" + time + "-" + LkIdGenerator::uuid() + ".lcr");
}

void SetupCoverage::addTo(ModuleRegistry& registry) {
  registry.addToThreads([] {
    for (const char* message : {"DEBUG_dumpCoverageP", "DEBUG_dumpCoverage"})
      HxRequestDispatcher::onMessage(
          message, [](const std::string& folder) { return dumpCoverage(folder); });
  });
}

}  // namespace talvo
