#include "util/LkPrefs.h"

#include "core/HxTimer.h"
#include "core/WeakRegistry.h"
#include "util/LkPrefsImpFile.h"
#include "util/LkSystemNotifications.h"

namespace talvo {

namespace {

constexpr const char* kChanged = "LkPrefsImp_userDefaultsDidChange";

LkPrefsImpFile& store() { return Universe::current().process().shared<LkPrefsImpFile>(); }

void notifyAll() { LkSystemNotifications::broadcast(Universe::current().process(), kChanged); }

/// This thread's behaviours for each key. They only exist while they are in use.
struct Mirrors final : ModuleState {
  Mirrors() {
    LkSystemNotifications::notificationStreamE(kChanged)->onDataE([this] {
      for (const std::string& key : byKey.keys())
        if (Ref<VariableNode> mirror = byKey.find(key)) mirror->set(store().getValue(key));
      saveLater();
    });
    if (!store().isSaved()) notifyAll();
  }
  static Mirrors& current() { return Universe::current().state<Mirrors>(); }

  /// If the file couldn't be read or written, for example because the disk was full, tries again
  /// every few seconds. All threads do this, since any of them may end before it succeeds.
  void saveLater() {
    constexpr double kPause = 5;
    if (store().isSaved()) return;
    saving = HxTimer::alarmAfter(kPause, [this] { store().save() ? notifyAll() : saveLater(); });
  }

  WeakRegistry<std::string, VariableNode> byKey;
  HxTimer::Alarm saving;
};

/// Sets a key and returns its previous value.
Value exchange(std::string_view key, const Value& value) {
  auto& mirrors = Mirrors::current().byKey;
  Value previous = value;
  if (store().getValue(key) != value) {
    previous = store().setValue(key, value);
    notifyAll();
  }
  if (Ref<VariableNode> mirror = mirrors.find(key)) mirror->set(value);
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
