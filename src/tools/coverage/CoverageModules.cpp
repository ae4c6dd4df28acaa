/*
 * Lets scripts convert gcov output to a coverage log and then build the reports from such logs,
 * after SetupCoverage has made its own additions to the same registry.
 */
#include "tools/coverage/CoverageModules.h"

#include <cstdlib>

#include "tools/coverage/DumpCoverage.h"
#include "tools/coverage/GcovCoverage.h"
#include "tools/coverage/HeadlessLoader.h"
#include "tools/script/ScriptMethods.h"

namespace talvo {

void CoverageModules::addTo(ModuleRegistry& registry) {
  SetupCoverage::addTo(registry);
  registry.add("GcovCoverage", [](Module& module) {
    method(module, "convert", [](const Table& paths) {
      GcovCoverage::convert({.gcov = paths["gcov"].toText(),
                             .sources = paths["sources"].toText(),
                             .symbols = paths["symbols"].toText(),
                             .log = paths["log"].toText()});
    });
  });
  registry.add("HeadlessLoader", [](Module& module) {
    method(module, "run", [](Args arguments) {
      std::vector<std::string> paths;
      // The order must be kept, since run() tells its files apart by position.
      for (const Value& path : arguments) paths.push_back(path.toText());
      // getenv() returns null if the variable isn't set, so an empty text takes its place.
      const char* toolkit = std::getenv("COVERAGE_TOOLKIT");
      HeadlessLoader::run(paths, toolkit ? toolkit : "");
    });
  });
}

}  // namespace talvo
