#include "tools/coverage/GcovCoverage.h"

#include <ranges>

#include "core/LkTableArchiving.h"
#include "platform/Files.h"
#include "tools/coverage/DumpCoverage.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {

constexpr int64_t kFirstHash = 9000;  // missing symbols are only reported for hashes above 8192

/// For each line of a file that has code, whether it ran.
using Lines = std::map<int, bool>;

}  // namespace

void GcovCoverage::convert(const Paths& paths) {
  Files& disk = Files::current();
  auto forEachLine = [&](const std::string& path, const auto& visit) {
    const SharedBytes bytes = disk.map(path);
    for (auto line : std::views::split(bytes.view(), '\n'))
      if (!line.empty()) visit(std::string_view(line.begin(), line.end()));
  };
  std::map<std::string, Lines> files;
  forEachLine(paths.sources, [&](std::string_view path) { files[std::string(path)]; });
  // Headers and templates appear once for each object file that contains them.
  Lines* lines = nullptr;  // of the file to which the next records belong
  forEachLine(paths.gcov, [&](std::string_view record) {
    // A record has a count, the line's number, and its text: " #####: 12: return 0;"
    const size_t number = record.find(':') + 1, text = record.find(':', number) + 1;
    if (number == 0 || text == 0) return;
    constexpr std::string_view kSource = "Source:";
    if (record.substr(text).starts_with(kSource) && record.substr(0, text).ends_with(" 0:")) {
      const auto wanted = files.find(std::string(record.substr(text + kSource.size())));
      lines = wanted == files.end() ? nullptr : &wanted->second;
    }
    const char count = record[record.find_first_not_of(' ')];
    if (!lines || count == '-') return;
    bool& hasRun = (*lines)[std::stoi(std::string(record.substr(number, text - number)))];
    hasRun = hasRun || std::isdigit(count);
  });

  std::string symbols;
  CoverageResults results;
  int64_t hash = kFirstHash;
  for (auto& [path, active] : files) {
    const std::string name = LkPathUtils::leafName(path);
    if (name.ends_with(".lua"))
      for (int line : LuaCoverage::computeActiveLines(nullptr, path, name)) active[line] = false;
    Table base;
    ++hash;
    for (auto& [line, hasRun] : active) {
      base.append(line);
      if (hasRun) results.instructions[int(base.length())][hash].insert(1);
    }
    symbols += LkTableArchiving::simpleTableToChunkString(
                   Table{{"name", name}, {"hash", double(hash)}, {1, base}}) +
               "\n";
  }
  LkFileUtils::replaceFile(paths.symbols, symbols).valuesOrThrow();
  if (LkFileUtils::exists(paths.log)) LkFileUtils::remove(paths.log).valuesOrThrow();
  DumpCoverage::updateCoverageLog(results, paths.log).valuesOrThrow();
}

}  // namespace talvo
