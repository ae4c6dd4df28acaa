#pragma once

#include "core/Table.h"

namespace talvo {

/// A document as it is written to a document store.
inline Table doc(const std::string& id, std::initializer_list<std::pair<Value, Value>> fields,
                 const char* slot = "main") {
  Table document(fields);
  document.set("_id", id);
  document.set("_slot", slot);
  return document;
}

}  // namespace talvo
