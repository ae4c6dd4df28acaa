#pragma once

// Changes to a record that stays as it is, for apps that put steps of their own into an import:
// each step reads the item through an overlay, and writes into that.
//
//   HxImport::Overlay changed = HxImport::makeOverlay(item);
//   changed.set("caption", "Norway");
//   HxImport::simpleApplyOverlay(item, changed);

#include "core/Table.h"

namespace talvo::HxImport {

class Overlay {
 public:
  explicit Overlay(Table record) : record_(std::move(record)) {}

  /// The field as it is with the changes.
  Value operator[](const Value& field) const;
  /// An absent value takes the field out.
  void set(const Value& field, const Value& value);
  /// The fields that were set. One that was taken out holds a mark, whose text is "Nil Sentinel".
  const Table& changes() const noexcept { return changes_; }

 private:
  const Table record_;
  Table changes_;
};
inline Overlay makeOverlay(const Table& record) { return Overlay(record); }

/// Changes the target as the overlay says, or sets all fields of the record.
void simpleApplyOverlay(Table target, const Table& source);
inline void simpleApplyOverlay(const Table& target, const Overlay& source) {
  simpleApplyOverlay(target, source.changes());
}

}  // namespace talvo::HxImport
