#pragma once

// The commands of the program: open models, watch their values, send them events.
//
// Each command gives a promise; the next one starts when it has resolved. An error is what the user
// reads.

#include <functional>
#include <map>
#include <string>

#include "bridge/HxModels.h"

namespace talvo {

class Shell final : public Closeable {
 public:
  using Print = std::function<void(const std::string& line)>;
  explicit Shell(Print print);
  std::string_view className() const noexcept override { return "Shell"; }

  /// Runs one line of input.
  AnyPromise executeP(std::string_view line);
  bool wantsToQuit() const noexcept { return wantsToQuit_; }

  /// What a newcomer needs to know, in a screenful.
  static std::string help();

 protected:
  void onClose() override;

 private:
  struct OpenModel {
    Ref<HxModelHandle> handle;
    AnyBehavior value;
    std::vector<Event> sinks;
  };
  Outcome openModel(Args words);
  Outcome sendEvent(Args words);
  Outcome closeModel(Args words);
  Outcome saveField(Args words);
  AnyPromise waitP(Args words);
  OpenModel& model(const Value& number);
  void show(int number, std::string_view what, const Value& value);

  Print print_;
  Ref<HxModels> models_;
  std::map<int, OpenModel> open_;
  int lastNumber_ = 0;
  bool wantsToQuit_ = false;
};

}  // namespace talvo
