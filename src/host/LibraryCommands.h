#pragma once

// What an app does around the logic, for libraries at the prompt: it takes in files, and keeps the
// grid loading.

#include "bridge/HxModels.h"
#include "core/Usage.h"

namespace talvo::LibraryCommands {

/// `import`, which prints how far it is; `mail`; `phonePhotos`; and `here`, with which scripts find
/// files beside them.
using Print = std::function<void(const std::vector<std::string>& lines, const std::string& topic)>;
std::vector<Described<Value>> commands(const Print& print, const std::string& scriptFolder);

/// A terminal never scrolls: whatever waits for a good moment may go on at once, as long as the
/// model is held.
Ref<HxModelHandle> letPicturesLoad(HxModels& models);

/// Prints what failed in the background, as long as the model is held. There are two queues of that
/// (bridge/PendingErrors.h), each with a model.
Ref<HxModelHandle> tellWhatFails(HxModels& models, std::string_view queue, const Print& print);

}  // namespace talvo::LibraryCommands
