#pragma once

// A path to a field deep inside a document: "size/width", or "faces/1/name" for a position in a
// list.

#include <string_view>
#include <vector>

#include "core/Value.h"

namespace talvo {

class FieldPath {
 public:
  /// Parses the path. Raises an Error, which names the operation, for a path without any part.
  FieldPath(std::string_view operation, std::string_view path);
  /// Returns the document's value at this path; absent if there is none.
  Value in(const Value& document) const;

 private:
  std::vector<Value> keys_;
};

}  // namespace talvo
