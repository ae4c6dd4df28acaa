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
// Other people's devices and older releases write documents too. So a value of another type is
// treated as missing.

#include <optional>
#include <string>

#include "core/Call.h"

namespace talvo {

/// The path to a field: the names of the tables that contain it, from the outermost, then its own.
class FieldLocation {
 public:
  template <std::same_as<const char*>... Names>
  constexpr explicit FieldLocation(const char* name, Names... inner) : names_{name, inner...} {
    static_assert(sizeof...(inner) < kMost);
  }
  /// Returns the path as the stores' `fieldValueB` and `onlyWhile` take it:
  /// "_localOnly/preview/md5".
  std::string path() const;
  /// Marks the field in an overlay, to be removed from the document.
  void remove(Table& overlay) const { put(overlay, Table{{"_delete", true}}); }

 protected:
  /// Returns the field's value, which stays in the document; absent if there is none.
  const Value& find(const Table& document) const noexcept;
  /// Sets the field in the document. Tables inside the document are copied first, since others may
  /// share them.
  void put(Table& document, const Value& value) const;

 private:
  static constexpr size_t kMost = 4;
  const char* names_[kMost + 1];  // ends with a null pointer
};

template <class T>
class Field : public FieldLocation {
 public:
  using FieldLocation::FieldLocation;

  /// Returns the field's value; std::nullopt if it is missing or has another type.
  std::optional<T> in(const Table& document) const { return read(find(document)); }
  /// Not for a temporary document: the returned text lies in the document's memory.
  std::optional<T> in(Table&&) const requires std::same_as<T, std::string_view>
  = delete;
  /// Converts a value of this field that was read before, for example by `fieldValueB`.
  static std::optional<T> read(const Value& value) {
    if (value.isAbsent() || !Parameter<T>::fits(value)) return std::nullopt;
    return Parameter<T>::read(value);
  }

  /// Sets the field in a new document, or in an overlay.
  void set(Table& document, const T& value) const { put(document, value); }
};

}  // namespace talvo
