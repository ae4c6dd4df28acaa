#include "core/FirstTime.h"

#include <set>

#include "core/Mutex.h"
#include "core/Universe.h"

namespace talvo {

namespace {

struct KnownTexts {
  Mutex mutex;
  std::set<std::string, std::less<>> texts GUARDED_BY(mutex);
};

}  // namespace

bool isFirstTime(std::string_view text) {
  constexpr size_t kMost = 1000;  // so that texts with changing details don't fill the memory
  auto& known = Universe::current().process().shared<KnownTexts>();
  Lock lock(known.mutex);
  return known.texts.size() < kMost && known.texts.emplace(text).second;
}

}  // namespace talvo
