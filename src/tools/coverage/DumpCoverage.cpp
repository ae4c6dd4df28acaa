#include "tools/coverage/DumpCoverage.h"

#include <algorithm>

#include "core/ModuleRegistry.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "tools/coverage/ObLuaCoverage.h"
#include "util/LkDate.h"
#include "util/LkFileUtils.h"
#include "util/LkIdGenerator.h"

namespace talvo {

DumpCoverage::FileWriter DumpCoverage::fileWriter(const std::string& path, bool append) {
  const Outcome before =
      append && LkFileUtils::exists(path) ? LkFileUtils::readFile(path) : Outcome::data("");
  auto text = std::make_shared<std::string>(before.isData() ? before[0].text() : "");
  return {.write = [text](std::string_view line) { text->append(line) += '\n'; },
          .close =
              [text, path, before] {
                return before.isData() ? LkFileUtils::replaceFile(path, *text) : before;
              }};
}

void DumpCoverage::printLineCoverageData(
    const FileCoverage& coverage, const std::function<void(std::string_view record)>& write) {
  for (auto& [file, lines] : coverage) {
    std::string_view name = file;
    for (auto& [line, _] : lines) {
      write(std::string(name) + ":" + std::to_string(line));
      name = {};
    }
  }
}

Outcome DumpCoverage::writeCoverageLog(const std::string& path, const FileCoverage& coverage) {
  const FileWriter log = fileWriter(path, /*append=*/false);
  printLineCoverageData(coverage, log.write);
  return log.close();
}

Outcome DumpCoverage::updateCoverageLog(const CoverageResults& results, const std::string& path,
                                        std::string_view header) {
  if (results.mode() == CoverageResults::Mode::none) return Outcome::data(true);
  auto print = [](std::string_view line) { Universe::current().process().print(line); };
  print("Start flushing coverage data to lcr files.");
  const FileWriter log = fileWriter(path, /*append=*/true);
  if (!header.empty()) log.write(header);
  if (results.mode() == CoverageResults::Mode::instruction) {
    LuaCoverage::iterateInstructionCoverageData(results, [&](int64_t hash, int base, int offset) {
      log.write(std::to_string(hash) + ":" + std::to_string(base) + "+" + std::to_string(offset));
    });
  } else {
    FileCoverage coverage;
    LuaCoverage::transformCoverageLines(results, coverage);
    printLineCoverageData(coverage, log.write);
  }
  Outcome written = log.close();
  print(written.isData() ? "Done flushing coverage."
                         : "Error opening scan file: \t" + written.message());
  return written;
}

Outcome SetupCoverage::dumpCoverage(const std::string& folder) {
  constexpr size_t kTimeOfDay = 11;  // where it begins in 2026-06-12T14:03:05
  std::string time = LkDate::timeInIso8601Format({}, /*isLocal=*/true).substr(kTimeOfDay, 8);
  std::ranges::replace(time, ':', '.');
  return DumpCoverage::updateCoverageLog(
      ObLuaCoverage::currentResults(), folder + "/" + time + "-" + LkIdGenerator::uuid() + ".lcr");
}

void SetupCoverage::addTo(ModuleRegistry& registry) {
  registry.onThreadStart([] {
    for (const char* message : {"DEBUG_dumpCoverageP", "DEBUG_dumpCoverage"})
      HxRequestDispatcher::onMessage(
          message, [](const std::string& folder) { return dumpCoverage(folder); });
  });
}

}  // namespace talvo
