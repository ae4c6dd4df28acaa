#pragma once

// The app's settings, as tables (TableView.h).

#include "bridge/HxModel.h"

namespace talvo::TalSettings {

/// The first screen, from which all others open.
Ref<HxModel> mainSettingsModel();

Ref<HxModel> loginInfoModel();
/// Settings for developers. The first screen offers them only in builds that aren't for
/// distribution.
Ref<HxModel> debugSettingsModel();
Ref<HxModel> importAndUploadModel();
/// Lets the user choose the library for automatic import.
Ref<HxModel> autoImportCatalogModel();
/// Lets the user allow or forbid reports of how the app is used.
Ref<HxModel> analyticsModel();
Ref<HxModel> notificationsModel();

}  // namespace talvo::TalSettings
