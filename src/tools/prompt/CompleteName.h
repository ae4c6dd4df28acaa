#pragma once

// What the tab key offers at the prompt: globals, the fields of tables, events, and the names of
// models and sub-models in `open "..."`.

#include "bridge/HxModel.h"
#include "tools/prompt/LineEditor.h"

namespace talvo {

LineEditor::Completion completeName(std::string_view beforeCursor,
                                    const std::vector<ModelMaker>& makers);

}  // namespace talvo
