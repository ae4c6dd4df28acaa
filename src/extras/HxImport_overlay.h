#pragma once

// An overlay holds changes to a record, which itself stays as it is. Apps can use it for their own
// steps of an import: each step reads the item through an overlay, and writes its changes to the
// overlay.
//
//   HxImport::Overlay changed = HxImport::makeOverlay(item);
//   changed.set("caption", "Norway");
//   HxImport::simpleApplyOverlay(item, changed);

#include "core/Table.h"

namespace talvo::HxImport {

/// Copies of an overlay share their changes.
class Overlay {
 public:
  explicit Overlay(Table record) : record_(std::move(record)) {}

  /// Returns the field's value with the changes applied.
  Value operator[](const Value& field) const;
  /// Sets a field. An absent value removes it.
  void set(const Value& field, const Value& value);
  /// The fields that have been set. A removed field holds an object whose text is "Nil Sentinel".
  const Table& changes() const noexcept { return changes_; }

 private:
  const Table record_;
  Table changes_;
};
inline Overlay makeOverlay(const Table& record) { return Overlay(record); }

/// Applies the changes of an overlay to `target`. If `source` is a plain record, sets all of its
/// fields.
void simpleApplyOverlay(Table target, const Table& source);
inline void simpleApplyOverlay(const Table& target, const Overlay& source) {
  simpleApplyOverlay(target, source.changes());
}

}  // namespace talvo::HxImport
