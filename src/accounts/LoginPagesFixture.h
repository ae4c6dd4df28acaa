#pragma once

// For tests of sign-in: gives a simulated device the app's own pages.

#include <filesystem>
#include <fstream>

#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {

inline void addLoginPages() {
  namespace fs = std::filesystem;
  const std::string target = LkPathUtils::getStandardFilePath("Resources");
  LkFileUtils::mkdir(target).valuesOrThrow();
  const fs::path built = fs::read_symlink("/proc/self/exe").parent_path();
  for (const auto& page : fs::directory_iterator(built / "Resources")) {
    if (page.path().extension() != ".html") continue;
    std::ifstream file(page.path());
    const std::string text(std::istreambuf_iterator<char>(file), {});
    LkFileUtils::replaceFile(LkPathUtils::child(target, page.path().filename().string()), text)
        .valuesOrThrow();
  }
}

}  // namespace talvo
