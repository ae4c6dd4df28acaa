#include "tools/coverage/HeadlessLoader.h"

#include <algorithm>

#include "core/Format.h"
#include "platform/Files.h"
#include "tools/coverage/DumpCoverage.h"
#include "tools/coverage/FormatCoverage.h"
#include "tools/coverage/LoadCoverage.h"
#include "util/LkFileUtils.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using Subsystem = CoverageStatistics::Subsystem;

std::vector<std::string> readList(const std::string& path) {
  const std::string text = Files::current().read(path);
  std::vector<std::string> lines = LkStringUtils::split(text, "\n");
  std::erase(lines, "");
  return lines;
}

void write(const std::string& path, std::string_view text) {
  LkFileUtils::replaceFile(path, text).valuesOrThrow();
}

/// Returns the path relative to the root, or the whole path if it isn't below the root.
std::string relativeTo(std::string_view root, std::string_view path) {
  while (root.ends_with('/')) root.remove_suffix(1);
  while (path.ends_with('/')) path.remove_suffix(1);
  const bool isBelow =
      !root.empty() && path.starts_with(root) && path.substr(root.size()).starts_with('/');
  return std::string(isBelow ? path.substr(root.size() + 1) : path);
}

/// Returns a list of the ten subsystems with the greatest `figure`, as HTML.
std::string sectionOf(const std::vector<Subsystem>& subsystems, const char* name,
                      const char* description, const char* form,
                      const std::function<double(const Subsystem&)>& figure) {
  constexpr size_t kLength = 10;
  std::vector<const Subsystem*> best;
  for (const Subsystem& subsystem : subsystems)
    if (subsystem.active > 0) best.push_back(&subsystem);
  std::ranges::stable_sort(best, std::ranges::greater(), [&](auto* each) { return figure(*each); });
  if (best.size() > kLength) best.resize(kLength);
  std::string text = formatText("<h2>%s</h2>\n<h4>%s</h4>\n<ol>\n", name, description);
  for (const Subsystem* each : best)
    text += formatText("<li> %s %s</li>\n", LkStringUtils::escapeHtml(each->name),
                       formatText(form, figure(*each)));
  return text + "</ol>\n";
}

std::string summaryOf(const CoverageStatistics& statistics) {
  constexpr const char* kRule = "<hr width=\"100%\">\n";
  const auto& [hit, active, _] = statistics.totals;
  const std::string cell = "<td width=\"33%%\" align=\"center\">";
  return std::string(
             R"(<html><head><title>Lua Code Coverage</title><meta http-equiv="Content-Type" content="text/html; charset=UTF-8"></head><body><h1 align="center">Lua Code Coverage - tanburyfoundation</h1><p>&nbsp;</p>)") +
         "\n" + kRule +
         R"(<table width="100%" border="7" cellspacing="3"><tr><th>Lines Hit</th><th>Lines Active</th><th>Coverage</th></tr><tr>)" +
         formatText(cell + "%d</td>" + cell + "%d</td>" + cell + "%2.1f%%</td></tr></table>\n", hit,
                    active, statistics.totals.percent()) +
         kRule +
         sectionOf(statistics.subsystems, "Top Performers", "Subsystems by Coverage Percent",
                   "(%2.1f%%)", [](auto& subsystem) { return subsystem.percent(); }) +
         sectionOf(statistics.subsystems, "Big Targets", "Subsystems by Uncovered Lines", "(%d)",
                   [](auto& subsystem) { return subsystem.active - subsystem.hit; }) +
         "</body>\n";
}

}  // namespace

void HeadlessLoader::run(const std::vector<std::string>& arguments, std::string_view toolkit) {
  constexpr const char* kNeeded[] = {"first argument should be a Lua symbols file (luac -i output)",
                                     "second argument should be a file with a list of Lua files",
                                     "third argument should be a file with a list of lcr files"};
  if (arguments.size() < std::size(kNeeded)) throw Error(kNeeded[arguments.size()]);
  auto isWanted = [&](size_t i) { return arguments.size() > i && arguments[i] != "-"; };

  const auto symbols = LuaCoverage::Symbols::loadSymbolsFile(arguments[0]);
  FileCoverage merged;
  for (const std::string& log : readList(arguments[2]))
    LuaCoverage::convertCoverageResults(LoadCoverage::loadCoverageFile(log), &symbols, merged);
  if (isWanted(3)) DumpCoverage::writeCoverageLog(arguments[3], merged).valuesOrThrow();
  if (arguments.size() <= 4) return;

  const size_t build = toolkit.rfind("/build");
  const std::string root(build == toolkit.npos ? "" : toolkit.substr(0, build));
  const std::string sources = root.empty() ? "" : root + "/zorva";
  RollupCoverage::Progress nobodyWaits;
  const CoverageStatistics statistics = RollupCoverage::accumulateStatistics(
      merged, nobodyWaits, readList(arguments[1]),
      [&](const std::string& path) {
        std::string relative = relativeTo(sources, path);
        std::ranges::replace(relative, '\\', '/');
        return PartitionCoverage(relative);
      },
      [&](const std::string& path, const std::string& name) {
        return LuaCoverage::computeActiveLines(&symbols, path, name);
      });
  if (isWanted(4))
    write(arguments[4],
          statistics.toJSON_Tanbury([&](auto& path) { return relativeTo(root, path); }));
  if (isWanted(5)) write(arguments[5], summaryOf(statistics));
  if (!isWanted(6)) return;
  write(arguments[6] + "/treemap.js", statistics.toJSON());
  for (const Subsystem& subsystem : statistics.subsystems)
    for (const auto& chunk : subsystem.chunks) {
      const std::string page = arguments[6] + "/" + chunk.filepath + ".html";
      LkFileUtils::mkdir(page.substr(0, page.rfind('/'))).valuesOrThrow();
      write(page, FormatCoverage::formatHtmlReport(chunk));
    }
}

}  // namespace talvo
