#pragma once

// What the program offers for libraries, besides the models: functions for the prompt and scripts,
// such as `import`, and models that it keeps open as the screens of an app would.

#include "bridge/HxModels.h"
#include "core/Usage.h"

namespace talvo::LibraryCommands {

/// Prints lines. If the lines printed last had the same topic, the new lines replace them. Lines
/// with an empty topic replace none.
using Print = std::function<void(const std::vector<std::string>& lines, const std::string& topic)>;
/// Returns the functions `import` (which prints its progress), `mail` and `phonePhotos`, and
/// `here`, which returns `scriptFolder`.
std::vector<Described<Value>> commands(const Print& print, const std::string& scriptFolder);

/// Lets pictures load at once, as long as the returned model is open. In an app they wait until the
/// screen has stopped scrolling, but a terminal doesn't scroll.
Ref<HxModelHandle> enablePictureLoading(HxModels& models);

/// Prints errors of background work as they come: those in TalErrors and in TalvoErrors
/// (bridge/PendingErrors.h), and that the user has to sign in again. Closing the returned object
/// ends that on this thread; later errors are then printed by the threads that still complete their
/// work.
Ref<Closeable> printErrors(const Print& print);

}  // namespace talvo::LibraryCommands
