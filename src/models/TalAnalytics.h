#pragma once

// Sends data about how the app is used to its makers, if the user allows it. Each user is asked
// once; the choice is stored in the account.

#include "accounts/ZuUser.h"
#include "bridge/HxModel.h"

namespace talvo::TalAnalytics {

/// Returns a model whose value is true if the host has to ask the user for permission. It doesn't
/// change when the user answers.
Ref<HxModel> makeAnalyticsModel();

/// Reports that a screen is shown. `channel` names the part of the app, `appState` the screen, and
/// `extra` has further fields for the report.
Promise<void> setAppState(std::string_view channel, std::string_view appState,
                          const Table& extra = {});
/// Whether the user allows the reports. Also knows a choice that the account doesn't have yet.
/// Absent if the user hasn't chosen.
Behavior<Value> choiceB(ZuUser& user);
void setEnabledForUser(ZuUser& user, bool isAllowed);

}  // namespace talvo::TalAnalytics
