#pragma once

// Names one collection of a view: a kind and further fields, with tabs between them.
//
//   CollectionId::make({"date", "2013-01-30"});
//   CollectionId::make({"date", "Lala", "2013-02-06", "2013-02-08", "lala"});
//
// Empty fields vanish. A tab or a "%" within a field is escaped.

#include <string>
#include <string_view>
#include <vector>

namespace talvo {

struct CollectionId {
  explicit CollectionId(std::string_view id);
  static std::string make(std::initializer_list<std::string_view> fields);

  /// One of the fields behind the kind, from 0; empty past the end.
  std::string operator[](size_t field) const {
    return field < fields.size() ? fields[field] : std::string();
  }

  std::string kind;
  std::vector<std::string> fields;
};

}  // namespace talvo
