#include "util/LkPrefs.h"

#include "util/LkPrefsImpFile.h"
#include "util/LkSystemNotifications.h"

namespace talvo {

namespace {

constexpr const char* kChanged = "LkPrefsImp_userDefaultsDidChange";

LkPrefsImpFile& store() { return Universe::current().process().shared<LkPrefsImpFile>(); }

/// This thread's behaviours by key, as long as somebody looks at them.
class Mirrors final : public ModuleState {
 public:
  Mirrors() {
    LkSystemNotifications::notificationStreamE(kChanged)->onDataE([this] {
      for (auto& [key, mirror] : byKey_)
        if (VariableBehavior variable = mirror.lock()) variable->set(store().getValue(key));
    });
  }

  VariableBehavior find(std::string_view key) const {
    auto found = byKey_.find(key);
    return found == byKey_.end() ? nullptr : VariableBehavior(found->second.lock());
  }
  VariableBehavior make(std::string_view key) {
    VariableBehavior made = LkReactive::variableB(store().getValue(key));
    byKey_.insert_or_assign(std::string(key), made.get());
    return made;
  }

 private:
  std::map<std::string, Weak<VariableNode>, std::less<>> byKey_;
};

Mirrors& mirrors() { return Universe::current().state<Mirrors>(); }

}  // namespace

Value LkPrefs::get(std::string_view key) { return store().getValue(key); }

void LkPrefs::set(std::string_view key, const Value& value) {
  if (store().getValue(key) != value) {
    store().setValue(key, value);
    LkSystemNotifications::broadcast(Universe::current().process(), kChanged);
  }
  if (VariableBehavior mirror = mirrors().find(key)) mirror->set(value);
}

Behavior LkPrefs::prefB(std::string_view key) {
  VariableBehavior mirror = mirrors().find(key);
  return (mirror ? mirror : mirrors().make(key))->relayB();
}

}  // namespace talvo
