#pragma once

// A field of a document, named and typed once, in a header for each kind of document:
//
//   inline constexpr Field<std::string_view> captureDate{"captureDate"};
//   inline constexpr Field<std::string_view> previewMd5{"_localOnly", "preview", "md5"};
//
//   if (auto date = captureDate.in(document)) show(*date);
//
//   Table overlay;
//   captureDate.set(overlay, "2012-03-03T09:12:34");
//   previewMd5.remove(overlay);
//
// Other members and older releases write documents too: a value of another type counts as none.

#include <optional>
#include <string>

#include "core/Call.h"

namespace talvo {

/// Where a field is: a name, or that of a table, of a table in it, and so on.
class FieldPlace {
 public:
  template <std::same_as<const char*>... Names>
  constexpr explicit FieldPlace(const char* name, Names... inner) : names_{name, inner...} {
    static_assert(sizeof...(inner) < kMost);
  }
  /// As the stores' `fieldValueB` and `onlyWhile` take it: "_localOnly/preview/md5".
  std::string path() const;
  /// Removes the field from the document that the overlay is applied to.
  void remove(Table& overlay) const { put(overlay, Table{{"_delete", true}}); }

 protected:
  /// Absent when there is none. It lies in the document.
  const Value& find(const Table& document) const noexcept;
  /// Changes the document, but none of the tables in it: others may have them too.
  void put(Table& document, const Value& value) const;

 private:
  static constexpr size_t kMost = 4;
  const char* names_[kMost + 1];  // null behind the last
};

template <class T>
class Field : public FieldPlace {
 public:
  using FieldPlace::FieldPlace;

  std::optional<T> in(const Table& document) const { return read(find(document)); }
  /// A text lies in its document, which therefore needs a name.
  std::optional<T> in(Table&&) const requires std::same_as<T, std::string_view>
  = delete;
  /// A value that was the field's, as `fieldValueB` gives it.
  static std::optional<T> read(const Value& value) {
    if (value.isAbsent() || !Parameter<T>::fits(value)) return std::nullopt;
    return Parameter<T>::read(value);
  }

  /// Sets the field in a document that is being made, or in an overlay.
  void set(Table& document, const T& value) const { put(document, value); }
};

}  // namespace talvo
