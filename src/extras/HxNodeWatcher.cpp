/*
 * Records where each node was created, and reports every 5 seconds how many are alive. Each report
 * ends an epoch and schedules the next report. Nodes carry the epoch of their creation, by which
 * the details of a burst pick out the new ones.
 */
#include "extras/HxNodeWatcher.h"

#include <algorithm>
#include <map>

#include "core/Format.h"
#include "core/Universe.h"

namespace talvo {

namespace {

constexpr int kInterval = 5;       // seconds
// Epochs 0 to 20 print no details, which covers the first 105 seconds; epoch 21 is the first that
// can.
constexpr int kQuietReports = 21;  // without details, since a starting program creates many

}  // namespace

void HxNodeWatcher::spinUpNodeWatcher() {
  // The exchange lets just the first call schedule a report, so there is a single chain of them.
  if (debugNodeBursts_ && !std::exchange(reports_, true)) scheduleReport();
}

void HxNodeWatcher::recordCreation(Object* node) {
  nodes_.push_back({node, epoch_, HxDebugTraceback::traceback()});
}

void HxNodeWatcher::scheduleReport() {
  alarm_ = HxTimer::alarmAfter(kInterval, [this] { report(); });
}

void HxNodeWatcher::report() {
  // Destroyed nodes go first, so that the count is of living ones and the list doesn't grow with
  // short-lived nodes.
  std::erase_if(nodes_, [](const Watched& watched) { return !watched.node; });
  int count = static_cast<int>(nodes_.size());
  // This is the net growth: 7 new nodes and 2 old ones gone give 5, though the details would list
  // all 7.
  int delta = count - std::exchange(previousCount_, count);
  Universe& universe = Universe::current();
  universe.process().print(formatText("%s: Currently has %d %s nodes (delta = %d)\n\n",
                                      universe.name(), count, nodeTypeName_, delta));
  if (delta >= notifyDelta_ && epoch_ >= kQuietReports)
    universe.process().print(formatText(
        "%s: Created net %d new %s nodes in past %d seconds\n\n\n%s\n\n%s\n", universe.name(),
        delta, nodeTypeName_, kInterval, describeNewNodes(), std::string(34, '-')));
  // Has to come after the details, which look for nodes of the epoch that is ending.
  epoch_++;
  scheduleReport();
}

std::string HxNodeWatcher::describeNewNodes() const {
  std::map<std::string, int> counts;
  for (const Watched& watched : nodes_)
    if (watched.epoch == epoch_) ++counts[watched.created.toText({"HxNodeWatcher"})];
  std::vector<std::pair<std::string, int>> byCount(counts.begin(), counts.end());
  // Puts the largest groups first. Equal counts keep the map's order, which is by traceback text.
  std::ranges::stable_sort(byCount, std::greater(), &std::pair<std::string, int>::second);
  std::string text;
  for (auto& [traceback, count] : byCount)
    text += formatText("%s%d new %s nodes :: %s", text.empty() ? "" : "\n\n", count, nodeTypeName_,
                       traceback);
  return text;
}

}  // namespace talvo
