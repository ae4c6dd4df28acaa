/*
 * Computes the record of a reminder from a preference and a setting of the library's owner, and
 * publishes it in a model. Both the model's events and changes of the preference end in
 * `Reminder::compute`, which sets `shown_`, and the models relay that variable. Since the
 * `Reminder` is shared, the library that was set last, through whichever model, decides what they
 * all show. A model owns the catalog service it opened, and closes it when another replaces it or
 * when the model itself closes.
 */
#include "models/TalLocalNotifications.h"

#include "accounts/ZuAccountService.h"
#include "accounts/ZuUserSettings.h"
#include "catalog/ZuCatUsers.h"
#include "runtime/HxZString.h"
#include "util/LkPrefs.h"

namespace talvo {

namespace {

using HxZString::fromZString;
using Library = Ref<ZuCatalogService>;

/// The thread's reminder, which all models share.
class Reminder final : public ModuleState {
 public:
  // The preference is closed first and pending work dropped next, because callbacks of both write
  // to `shown_`, which must exist until they are gone.
  void releaseObjects() override {
    if (auto watched = std::exchange(preference_, nullptr)) watched->close();
    computing_.clear();
    shown_.reset();
  }
  Behavior<std::optional<Table>> shownB() const { return shown_->relayB(); }

  void watch(const Library& library) {
    if (auto before = std::exchange(preference_, nullptr)) before->close();
    if (!library) return compute(library, false);
    preference_ = LkPrefs::prefB("localNotification_remindToImport");
    preference_->onDataB([this, library](Value isOn) { compute(library, isOn.isTrue()); });
  }

 private:
  void compute(const Library& library, bool isOn) {
    // Drops a computation that is still under way, so that a late answer for an earlier library
    // can't overwrite the new state.
    computing_.clear();
    if (!isOn) return shown_->set({});
    constexpr double kDay = 86400, kUsualDays = 14;
    // If the owner or the setting can't be loaded, 14 days apply: 86400 * 14 = 1209600 seconds. A
    // setting of 3 days gives 259200.
    ZuCatUsers::catalogOwnerUserP(*library)
        ->mapDataP([](Ref<ZuUser> owner) {
          return ZuUserSettings::daysToNotifyLocallyWithoutAppLaunchP(*owner);
        })
        ->whenResolvedDo([this](const Outcome& days) {
          if (days.isCanceled()) return;
          // A new record each time, even with the same content, makes the host schedule the
          // notification again.
          shown_->set(Table{
              {"when", kDay * (days.isData() ? days[0].number() : kUsualDays)},
              {"message",
               fromZString(
                   "$$$/LocalNotification/NotifyAfterUnuse=Import your latest photos and videos into Talvo.")},
              {"action", fromZString("$$$/LocalNotification/LaunchAction=Launch")}});
        })
        ->attachTo(computing_);
  }

  std::optional<Variable<std::optional<Table>>> shown_ = Variable<std::optional<Table>>();
  Behavior<Value> preference_;
  ActionSlot computing_;
};

}  // namespace

Ref<HxModel> TalLocalNotifications::model(const std::optional<std::string>& libraryId) {
  auto& reminder = Universe::current().state<Reminder>();
  // The events and the close action share this pointer, so they see the library that was set last.
  auto library = std::make_shared<Library>();
  auto setLibrary = [&reminder, library](const std::optional<std::string>& id) {
    if (auto before = std::exchange(*library, nullptr)) before->close();
    auto userId = ZuAccountService::getCurrentUserId();
    if (id && userId) *library = make<ZuCatalogService>(*id, ZuUser::make(*userId));
    reminder.watch(*library);
  };
  auto model = make<HxModel>(LkReactive::tableB(Table{{"periodOfUnuse", reminder.shownB()}}));
  model->addCloseAction([library] {
    if (auto open = std::exchange(*library, nullptr)) open->close();
  });
  model->onEvent("setCatalog(libraryId)", "tells Talvo which library is open, if any", setLibrary);
  model->onEvent("didBecomeActive", "postpones the reminder, since the app is in use",
                 [&reminder, library] { reminder.watch(*library); });
  // Without an id the shared reminder stays as it is, so another model's library keeps its
  // reminder.
  if (libraryId) setLibrary(libraryId);
  return model;
}

}  // namespace talvo
