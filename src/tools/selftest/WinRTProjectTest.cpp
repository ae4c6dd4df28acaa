/*
 * Compares the source files among the app's resources with those that a project's Include patterns
 * take in, and throws an error that names the first one lacking. checkProject locates the project,
 * and namesIn expands its patterns by walking the folders on disk. Only file names are compared,
 * not folders, so two files of the same name count as one.
 */
#include "tools/selftest/WinRTProjectTest.h"

#include <algorithm>
#include <filesystem>
#include <set>
#include <sstream>

#include "platform/HxPlatformInfo.h"
#include "tools/lint/CompiledScript.h"
#include "tools/script/ScriptMethods.h"
#include "util/LkDirectoryEnumerator.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {

using CompiledScript::isSourceFile;
using LkPathUtils::leafName;
using LkPathUtils::parent;

std::string resources() { return LkPathUtils::getStandardFilePath("Resources"); }

/// Returns the path of the project file. Without the sources, it is the copy among the app's
/// resources.
std::string findProject(std::string_view path) {
  // Climbs to the build folder, whose parent is the root of the sources:
  // /source/build/Release/Resources leads to /source/build, and the path is then appended to
  // /source. Without a build folder the loop ends at the root, which is its own parent.
  std::string folder = resources();
  while (leafName(folder) != "build" && parent(folder) != folder) folder = parent(folder);
  const std::string project = LkPathUtils::child(parent(folder), path);
  // The result tells what kind of entry it is, so a folder of this name isn't taken for the
  // project.
  return LkFileUtils::exists(project) == "file"
             ? project
             : LkPathUtils::child(resources(), "HxCatchTestRunner.vcxproj");
}

/// Returns the folder in a line such as <None Include="..\lib\**\*.lua" />, here "../lib/**/".
/// Returns an empty text for lines that don't include source files.
std::string folderPatternIn(const std::string& line) {
  constexpr std::string_view kInclude = "Include=\"";
  const size_t begin = line.find(kInclude);
  if (begin == line.npos) return "";
  std::string value = line.substr(begin + kInclude.size());
  // Without a closing quote, find returns npos, the largest size_t, and min then keeps the whole
  // rest of the line.
  value.resize(std::min(value.size(), value.find('"')));
  const size_t asterisk = value.rfind('*');
  // The last dot has to follow the asterisk directly, as in *.lua. A plain A.lua has no asterisk
  // and is skipped, and so is *_old.lua.
  if (asterisk == value.npos || value.rfind('.') != asterisk + 1 || !isSourceFile(value)) return "";
  value.resize(asterisk);
  std::ranges::replace(value, '\\', '/');
  return value;
}

/// Returns the names of the source files that the project includes.
std::set<std::string> namesIn(const std::string& project) {
  std::set<std::string> names;
  // Throws if the project can't be read. Otherwise it would look like a project without any
  // patterns.
  std::istringstream lines(LkFileUtils::readFile(project).valuesOrThrow()[0].toText());
  for (std::string line; std::getline(lines, line);) {
    std::string pattern = folderPatternIn(line);
    if (pattern.empty()) continue;
    const size_t anyDepth = pattern.find("/**");
    pattern.resize(std::min(pattern.size(), anyDepth));
    // The empty last part makes the path end in a slash, so that parent_path removes just that
    // slash. The ".." parts have to be resolved, because the folder is compared as text with the
    // parent of each file.
    const std::string folder =
        (std::filesystem::path(parent(project)) / pattern / "").lexically_normal().parent_path();
    LkDirectoryEnumerator files(folder);
    while (auto path = files.nextFile())
      if (isSourceFile(*path) && (anyDepth != pattern.npos || parent(*path) == folder))
        names.insert(leafName(*path));
  }
  return names;
}

void checkProject(std::string_view path) {
  const std::set<std::string> names = namesIn(findProject(path));
  LkDirectoryEnumerator files(resources());
  while (auto file = files.nextFile())
    if (std::string name = leafName(*file); isSourceFile(name) && !names.contains(name))
      throw Error("Missing file " + name);
}

}  // namespace

void WinRTProjectTest::addTo(ModuleRegistry& registry) {
  registry.add("WinRTProjectTest", [](Module& module) {
    // Returns before any method is added, so on other platforms the module exists but is empty.
    if (!HxPlatformInfo::current().isMac) return;
    method(module, "testHxCatchTestRunnerProject",
           [] { checkProject("zorva/hx/self_tests/winrt/HxCatchTestRunner.vcxproj"); });
    method(module, "testHxPreFlight_winrtProject", [] {
      checkProject("zorva/hx/self_tests/winrt/HxPreFlight_winrt/HxPreFlight_winrt.vcxproj");
    });
  });
}

}  // namespace talvo
