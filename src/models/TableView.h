#pragma once

// Screens that are tables, such as the settings. The model's value describes the table; the host
// draws it and sends the user's actions to the model. The value is a list of sections, or a record
// of `sections`, a `title` and options of the whole screen:
//
//   commitEvent, commitModel   the event or sub-model that gets the edited text
//   onViewAppearEvent          the event to send each time that the screen is shown
//   disallowCancel, editingEnabled, createNewCatalog
//
// A section has `rows`, a `title` and a `footer`. A row has texts (`title`, `subtitle`,
// `valueTitle`), and fields that say what happens when the user taps it:
//
//   tableModel        the sub-model that is the next screen
//   event, eventId    the event to send to the screen's model, and its argument; with `viaPromise`
//                     it is a sub-model instead, and the host waits until that has resolved
//   url, action, storyboardId, storyboardName   what the host does by itself
//   prefKey           a switch (`valueType` "switch") that sets this preference
//   deleteModel, deleteEvent   for a row that the user can delete; the row is the argument
//   confirm           a question to ask first: its `title`, and `destroy`, the text of the button
//   cellId, cellType  "textField", "button", "bevelButton" or "destructiveButton"

#include "core/Table.h"

namespace talvo::TableView {

inline Table section(const Value& title, std::initializer_list<Value> rows,
                     const Value& footer = {}) {
  return {{"title", title}, {"rows", Table::list(rows)}, {"footer", footer}};
}
/// Returns a row with a switch that sets a preference.
inline Table preference(const Value& title, const char* key) {
  return {{"title", title}, {"valueType", "switch"}, {"prefKey", key}};
}

}  // namespace talvo::TableView
