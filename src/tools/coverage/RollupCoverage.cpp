#include "tools/coverage/RollupCoverage.h"

#include <algorithm>

#include "core/Format.h"
#include "util/Json.h"

namespace talvo {

namespace {

std::string quoted(const std::string& text) { return Json::to_string(text); }

/// Joins the texts that `element` returns for each of the elements.
std::string listOf(const auto& elements, const auto& element) {
  std::string text;
  for (const auto& each : elements) text += (text.empty() ? "\n" : ",\n") + element(each);
  return text;
}

std::string treemapName(const std::string& name) {
  return " id: " + quoted(name) + ", name: " + quoted(name) + " \n";
}

std::string treemapOf(const CoverageStatistics::Chunk& chunk) {
  return formatText(
      "{\n"
      "\t    data: {\n"
      "\t        $area: %d,\n"
      "\t        $part: %d,\n"
      "\t        $color: %f,\n"
      "\t    },\n"
      "\t    id: %s,\n"
      "\t    name: %s\n"
      "\t}\n",
      chunk.active, chunk.hit, chunk.percent(), quoted(chunk.filepath), quoted(chunk.name));
}

std::string summaryOf(const std::string& name, const CoverageStatistics::Counts& counts) {
  return formatText(" \"name\": %s, \"active\": \"%d\", \"hit\": \"%d\", \"percent\": \"%s\"  \n",
                    quoted(name), counts.active, counts.hit, Value(counts.percent()).toText());
}

}  // namespace

void CoverageStatistics::Counts::increment(const Counts& more) {
  hit += more.hit;
  active += more.active;
  missed += more.missed;
}

void CoverageStatistics::addChunk(const std::string& subsystem, Chunk chunk) {
  chunk.active = static_cast<int>(chunk.activeLines.size());
  for (auto& [line, _] : chunk.hitLines)
    ++(chunk.activeLines.contains(line) ? chunk.hit : chunk.missed);
  auto found = std::ranges::find(subsystems, subsystem, &Subsystem::name);
  if (found == subsystems.end()) found = subsystems.insert(found, {{}, subsystem, {}});
  found->increment(chunk);
  totals.increment(chunk);
  found->chunks.push_back(std::move(chunk));
}

std::string CoverageStatistics::toJSON() const {
  return "loadTreemap( {\nchildren: [\n" +
         listOf(subsystems,
                [](const Subsystem& subsystem) {
                  return "{\nchildren: [\n" + listOf(subsystem.chunks, treemapOf) + "],\n" +
                         treemapName(subsystem.name) + "}\n";
                }) +
         "],\n" + treemapName("ALL") + "} )\n";
}

std::string CoverageStatistics::toJSON_Tanbury(
    const std::function<std::string(const std::string& path)>& idOf) const {
  auto chunkOf = [&](const Chunk& chunk) {
    return formatText(
        "{\n"
        "\t    \"data\": {\n"
        "\t        \"active\": \"%d\",\n"
        "\t        \"hit\": \"%d\",\n"
        "\t        \"percent\": \"%f\"\n"
        "\t    },\n"
        "\t    \"id\": %s,\n"
        "\t    \"name\": %s\n"
        "\t}\n",
        chunk.active, chunk.hit, chunk.percent(), quoted(idOf(chunk.filepath)), quoted(chunk.name));
  };
  return "{\n\"coverage\": [\n" +
         listOf(subsystems,
                [&](const Subsystem& subsystem) {
                  return "{\n\"subsystem\": [\n" + listOf(subsystem.chunks, chunkOf) + "],\n" +
                         summaryOf(subsystem.name, subsystem) + "}\n";
                }) +
         "],\n" + summaryOf("voderorevavadarav", totals) + "}\n";
}

CoverageStatistics RollupCoverage::accumulateStatistics(
    const FileCoverage& coverage, Progress& progress, const std::vector<std::string>& paths,
    const std::function<std::optional<CoveredFile>(const std::string& path)>& partition,
    const std::function<std::set<int>(const std::string& path, const std::string& name)>&
        activeLinesOf) {
  constexpr double kPause = 0.1;
  CoverageStatistics statistics;
  progress.setCaption("Grouping coverage data by subsystem.");
  for (size_t i = 0; i < paths.size(); i++) {
    progress.setPortionComplete(i + 1, paths.size());
    progress.pause(kPause);
    if (auto file = partition(paths[i])) {
      auto hit = coverage.find(file->name);
      statistics.addChunk(file->subsystem,
                          {{},
                           file->name,
                           paths[i],
                           hit == coverage.end() ? std::map<int, int>() : hit->second,
                           activeLinesOf(paths[i], file->name)});
    }
    if (progress.isCanceled()) break;
  }
  statistics.rawinput = coverage;
  return statistics;
}

}  // namespace talvo
