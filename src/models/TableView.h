#pragma once

// Screens that are tables, such as the settings, are described by their models; the host draws them
// and sends back what the user does. A screen is a list of sections, or a record of `sections`, a
// `title` and options of the whole screen:
//
//   commitEvent, commitModel   an event, or a sub-model, for the text that was edited
//   onViewAppearEvent          an event for each time that the screen is shown
//   disallowCancel, editingEnabled, createNewCatalog
//
// A section has `rows`, a `title` and a `footer`. A row has texts (`title`, `subtitle`,
// `valueTitle`), and what it leads to:
//
//   tableModel        the sub-model that is the next screen
//   event, eventId    an event for the screen's model, with its argument; `viaPromise` means that
//                     it is a sub-model, whose end the host awaits
//   url, action, storyboardId, storyboardName   what the host does by itself
//   prefKey           a switch (`valueType` "switch") that sets this preference
//   deleteModel, deleteEvent   for a row that the user may delete; it is the argument
//   confirm           what to ask before: a `title`, and `destroy` for the button
//   cellId, cellType  "textField", "button", "bevelButton" or "destructiveButton"

#include "core/Table.h"

namespace talvo::TableView {

inline Table section(const Value& title, std::initializer_list<Value> rows,
                     const Value& footer = {}) {
  return {{"title", title}, {"rows", Table::list(rows)}, {"footer", footer}};
}
/// A switch for a preference.
inline Table preference(const Value& title, const char* key) {
  return {{"title", title}, {"valueType", "switch"}, {"prefKey", key}};
}

}  // namespace talvo::TableView
