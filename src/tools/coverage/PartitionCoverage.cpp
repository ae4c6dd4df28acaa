#include "tools/coverage/PartitionCoverage.h"

#include "tools/lint/CompiledScript.h"

namespace talvo {

std::optional<CoveredFile> PartitionCoverage(std::string_view path) {
  auto holds = [path](std::string_view text) { return path.find(text) != path.npos; };
  const std::string_view name = path.substr(path.rfind('/') + 1);
  const bool isModule = CompiledScript::isSourceFile(name);
  // Generated files that only define names, such as QbViewXProperties.lua.
  const size_t view = path.find("/QbView");
  const bool isProperties = isModule && view != path.npos && path.rfind("Properties.") > view + 7 &&
                            path.rfind("Properties.") != path.npos;
  if ((isModule && (name.starts_with("Info.") || holds("Test"))) || isProperties ||
      holds("/tests/") || holds("/resources/") || holds("Mock"))
    return std::nullopt;

  std::string subsystem = "(unknown)";
  if (holds("/Qb")) {
    subsystem = "sdk-namespaces";
  } else if (size_t first = path.find('/'); first != path.npos) {
    subsystem = path.substr(0, path.find('/', first + 1));
  }
  return CoveredFile{subsystem, std::string(name)};
}

}  // namespace talvo
