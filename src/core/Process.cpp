#include "core/Process.h"

#include "core/ModuleRegistry.h"

namespace talvo {

Process::Process(Options options)
    : options_(std::move(options)),
      startedAt_(options_.clock.monotonic()),
      modules_(std::make_unique<ModuleRegistry>()) {}

Process::~Process() = default;

void Process::print(std::string_view line) {
  Lock lock(printing_);
  if (options_.print) options_.print(line);
}

void Process::end() {
  Lock lock(mutex_);
  isEnding_ = true;
  auto actions = std::exchange(whenEnding_, {});
  lock.unlock();
  for (auto& action : actions) action();
}

void Process::whenEnding(std::function<void()> action) {
  Lock lock(mutex_);
  if (!isEnding_) return whenEnding_.push_back(std::move(action));
  lock.unlock();
  action();
}

void Process::failToUse(const char* interfaceName) {
  throw Error(std::string("This process has no platform service ") + interfaceName);
}

}  // namespace talvo
