#pragma once

// How the app is used, for its makers: only of people who allow it. Each decides once; the choice
// goes with the account.

#include "accounts/ZuUser.h"
#include "bridge/HxModel.h"

namespace talvo::TalAnalytics {

/// Its value is true when the host has to ask whether the user allows it.
Ref<HxModel> makeAnalyticsModel();

/// A screen is shown. More fields may go with it.
Promise<void> setAppState(std::string_view channel, std::string_view appState,
                          const Table& extra = {});
/// The user's choice, also while the account doesn't have it yet; absent before there is one.
Behavior<Value> choiceB(ZuUser& user);
void setEnabledForUser(ZuUser& user, bool isAllowed);

}  // namespace talvo::TalAnalytics
