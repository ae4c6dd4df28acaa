#include "extras/LkLeaksImp.h"

#include <algorithm>
#include <map>
#include <regex>

#include "core/Contains.h"
#include "core/Format.h"
#include "core/HxDebugTraceback.h"
#include "core/Universe.h"

namespace talvo {

namespace {

constexpr double kFirstThreshold = 100;
constexpr double kGrowth = 1.1;
/// Destroyed objects are only removed from the list when it is this much longer than the threshold,
/// because that takes time.
constexpr double kCleanupFactor = 1.5;

struct Made {
  Weak<const Object> object;
  Traceback where;
};
struct Kind {
  std::vector<Made> objects;  // some may have been destroyed
  double threshold = kFirstThreshold;
};
struct Kinds final : ModuleState {
  std::map<std::string, Kind, std::less<>> byName;
};

/// Returns the source line that created an object, without the engine's own functions.
std::string sourceLineOf(const Traceback& traceback) {
  static constexpr std::string_view kPlumbing[] = {
      "LkLeaksImp",       "LkReactive",         "LkReactive_combining",    "LkReactive_mapping",
      "LkReactive_sinks", "LkReactive_streams", "LkReactive_switching",    "ReactiveEngine",
      "NodeGraph",        "NodeFunction",       "LkRDirectedAcyclicGraph", "HxCloseSupport",
      "LkFunctionUtils",  "HxRequestDispatcher"};
  static const std::regex kSourceLine(R"((\w+)\.\w+:\d+)");
  const std::string text = traceback.toText();
  std::string line = ":-1";
  for (std::sregex_iterator found(text.begin(), text.end(), kSourceLine), end; found != end;
       ++found) {
    line = found->str();
    if (!contains(kPlumbing, found->str(1))) break;
  }
  return line;
}

void report(std::string_view name, const Kind& kind) {
  std::map<std::string, size_t> counts;
  for (const Made& made : kind.objects) ++counts[sourceLineOf(made.where)];
  const auto& [line, most] =
      *std::ranges::max_element(counts, {}, [](const auto& entry) { return entry.second; });
  Universe& universe = Universe::current();
  universe.process().print("Leak report for thread: " + universe.name());
  universe.process().print(
      formatText("New count (%s): %d (max: %s @ %d)", name, kind.objects.size(), line, most));
}

}  // namespace

void LkLeaksImp::registerObject(std::string_view name, const Object* object) {
  if (!object) return;
  auto& kinds = Universe::current().state<Kinds>().byName;
  auto found = kinds.find(name);
  if (found == kinds.end()) found = kinds.emplace(name, Kind()).first;
  Kind& kind = found->second;
  kind.objects.push_back({object, HxDebugTraceback::traceback()});
  if (static_cast<double>(kind.objects.size()) < kind.threshold * kCleanupFactor) return;
  std::erase_if(kind.objects, [](const Made& made) { return !made.object; });
  if (static_cast<double>(kind.objects.size()) < kind.threshold) return;
  report(name, kind);
  kind.threshold *= kGrowth;
}

}  // namespace talvo
