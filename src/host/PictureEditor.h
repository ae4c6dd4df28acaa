#pragma once

// Edits photos at the prompt, as the picture editor of an app does on its screen.

#include "core/Usage.h"

namespace talvo::PictureEditor {

/// Returns the function `develop`, which edits an open photo: develop(photo, {turn = 90}).
Described<Value> command();

}  // namespace talvo::PictureEditor
