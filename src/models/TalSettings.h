#pragma once

// The app's settings, as tables (TableView.h).

#include "bridge/HxModel.h"

namespace talvo::TalSettings {

/// The first screen, from which all others open.
Ref<HxModel> mainSettingsModel();

Ref<HxModel> loginInfoModel();
/// Outside of distribution builds only.
Ref<HxModel> debugSettingsModel();
Ref<HxModel> importAndUploadModel();
/// Which library takes in what is new on a phone.
Ref<HxModel> autoImportCatalogModel();
/// Whether the makers hear how the app is used.
Ref<HxModel> analyticsModel();
Ref<HxModel> notificationsModel();

}  // namespace talvo::TalSettings
