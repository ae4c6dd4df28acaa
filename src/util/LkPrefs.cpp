#include "util/LkPrefs.h"

#include "core/HxTimer.h"
#include "core/WeakRegistry.h"
#include "util/LkPrefsImpFile.h"
#include "util/LkSystemNotifications.h"

namespace talvo {

namespace {

constexpr const char* kChanged = "LkPrefsImp_userDefaultsDidChange";

LkPrefsImpFile& store() { return Universe::current().process().shared<LkPrefsImpFile>(); }

/// Tries again every few seconds until the file can be written, for example because the disk was
/// full.
void saveLater() {
  constexpr double kPause = 5;
  HxTimer::afterDelayDo(kPause, [] {
    if (!store().save()) saveLater();
  });
}

/// This thread's behaviours for each key. They only exist while they are in use.
struct Mirrors final : ModuleState {
  Mirrors() {
    LkSystemNotifications::notificationStreamE(kChanged)->onDataE([this] {
      for (const std::string& key : byKey.keys())
        if (Ref<VariableNode> mirror = byKey.find(key)) mirror->set(store().getValue(key));
    });
  }
  static Mirrors& current() { return Universe::current().state<Mirrors>(); }

  WeakRegistry<std::string, VariableNode> byKey;
};

/// Sets a key and returns its previous value.
Value exchange(std::string_view key, const Value& value) {
  Value previous = value;
  if (store().getValue(key) != value) {
    const bool wasSaved = store().isSaved();
    previous = store().setValue(key, value);
    if (wasSaved && !store().isSaved()) saveLater();
    LkSystemNotifications::broadcast(Universe::current().process(), kChanged);
  }
  if (Ref<VariableNode> mirror = Mirrors::current().byKey.find(key)) mirror->set(value);
  return previous;
}

}  // namespace

Value LkPrefs::get(std::string_view key) { return store().getValue(key); }

void LkPrefs::set(std::string_view key, const Value& value) { exchange(key, value); }

Value LkPrefs::take(std::string_view key) { return exchange(key, {}); }

Behavior<Value> LkPrefs::prefB(std::string_view key) {
  auto& mirrors = Mirrors::current().byKey;
  VariableBehavior mirror = mirrors.find(key);
  if (!mirror) {
    mirror = LkReactive::variableB(store().getValue(key));
    mirrors.set(std::string(key), mirror.get());
  }
  return Behavior<Value>(mirror->relayB());
}

}  // namespace talvo
