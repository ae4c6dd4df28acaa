#include "core/FirstTime.h"

#include <set>

#include "core/Universe.h"

namespace talvo {

namespace {

struct KnownTexts {
  std::mutex mutex;
  std::set<std::string, std::less<>> texts;
};

}  // namespace

bool isFirstTime(std::string_view text) {
  constexpr size_t kMost = 1000;  // so that texts with changing details don't fill the memory
  auto& [mutex, texts] = Universe::current().process().shared<KnownTexts>();
  std::scoped_lock lock(mutex);
  return texts.size() < kMost && texts.emplace(text).second;
}

}  // namespace talvo
