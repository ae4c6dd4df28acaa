#pragma once

// All models that a host can open, and the worker on which they live.

#include <span>
#include <string_view>

namespace talvo {

class ModuleRegistry;

namespace Models {

/// The init module of the models' worker.
inline constexpr const char* kWorker = "TalvoModels";

void addTo(ModuleRegistry& registry);

struct Description {
  std::string_view name;  ///< with its arguments
  std::string_view purpose;
};
/// For people who want to open one.
std::span<const Description> list();

}  // namespace Models

}  // namespace talvo
