#pragma once

// The id of one collection in a view. Its text consists of a kind and further fields, separated by
// tabs.
//
//   CollectionId::make({"date", "2013-01-30"});
//   CollectionId::make({"date", "Lala", "2013-02-06", "2013-02-08", "lala"});
//
// Empty fields are left out when an id is read.

#include <string>
#include <string_view>
#include <vector>

namespace talvo {

struct CollectionId {
  explicit CollectionId(std::string_view id);
  static std::string make(std::initializer_list<std::string_view> fields);

  /// Returns one of the fields after the kind, counted from 0. Returns an empty text if there are
  /// fewer fields.
  std::string operator[](size_t field) const {
    return field < fields.size() ? fields[field] : std::string();
  }

  std::string kind;
  std::vector<std::string> fields;
};

}  // namespace talvo
