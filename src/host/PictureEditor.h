#pragma once

// The picture editor of an app, without its screen: it works on an open photo at the prompt.

#include "core/Usage.h"

namespace talvo::PictureEditor {

/// `develop`.
Described<Value> command();

}  // namespace talvo::PictureEditor
