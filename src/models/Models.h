#pragma once

// The list of all models that a host can open, and the worker on which they live.

#include <vector>

#include "bridge/HxModel.h"

namespace talvo {

class ModuleRegistry;

namespace Models {

/// The init module of the models' worker.
inline constexpr const char* kWorker = "TalvoModels";

void addTo(ModuleRegistry& registry);

std::vector<ModelMaker> list();

}  // namespace Models

}  // namespace talvo
