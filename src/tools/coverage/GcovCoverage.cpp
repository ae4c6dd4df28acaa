#include "tools/coverage/GcovCoverage.h"

#include <ranges>

#include "core/LkTableArchiving.h"
#include "core/Universe.h"
#include "platform/Files.h"
#include "tools/coverage/DumpCoverage.h"
#include "util/Json.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {

constexpr int64_t kFirstHash = 9000;  // smaller ones are those of chunks that nobody has to know

/// For each function of a file, its lines, and whether they ran. A function in a header, and each
/// instance of a template, comes from several object files.
using Functions = std::map<std::string, std::map<int, bool>>;

void addObjectFile(const Table& report, std::map<std::string, Functions>& files) {
  for (const Value& file : report["files"].table().items()) {
    auto wanted = files.find(file.table()["file"].toText());
    if (wanted == files.end()) continue;
    for (const Value& item : file.table()["lines"].table().items()) {
      const Table& line = item.table();
      bool& hasRun =
          wanted->second[line["function_name"].toText()][int(line["line_number"].number())];
      hasRun = hasRun || line["count"].number() > 0;
    }
  }
}

}  // namespace

void GcovCoverage::convert(const Paths& paths) {
  Files& disk = Universe::current().process().use<Files>();
  auto forEachLine = [&](const std::string& path, const auto& visit) {
    const SharedBytes bytes = disk.map(path);
    for (auto line : std::views::split(bytes.view(), '\n'))
      if (!line.empty()) visit(std::string_view(line.begin(), line.end()));
  };
  std::map<std::string, Functions> files;
  forEachLine(paths.sources, [&](std::string_view path) { files[std::string(path)]; });
  forEachLine(paths.gcov, [&](std::string_view report) {
    addObjectFile(Json::to_value(report).table(), files);
  });

  std::string symbols;
  CoverageResults results;
  int64_t hash = kFirstHash;
  for (auto& [path, functions] : files) {
    const std::string name = LkPathUtils::leafName(path);
    Table chunk{{"name", name}, {"hash", double(++hash)}};
    if (name.ends_with(".lua"))
      for (int line : LuaCoverage::computeActiveLines(nullptr, path, name))
        functions[""][line] = false;
    for (auto& [_, lines] : functions) {
      Table base;
      const int number = int(chunk.length()) + 1;
      for (auto& [line, hasRun] : lines) {
        base.append(line);
        if (hasRun) results.instructions[int(base.length())][hash].insert(number);
      }
      chunk.append(base);
    }
    symbols += LkTableArchiving::simpleTableToChunkString(chunk) + "\n";
  }
  LkFileUtils::replaceFile(paths.symbols, symbols).valuesOrThrow();
  if (LkFileUtils::exists(paths.log)) LkFileUtils::remove(paths.log).valuesOrThrow();
  DumpCoverage::updateCoverageLog(results, paths.log).valuesOrThrow();
}

}  // namespace talvo
