/*
 * Keeps changes in a table of their own and looks there first, then in the record; a removal is
 * stored as a mark, which reading and applying turn back into an absent value.
 */
#include "extras/HxImport_overlay.h"

namespace talvo::HxImport {

namespace {

// An absent entry in the changes means that the field is untouched, so a removal needs an object
// to stand for it.
struct TakenOut final : Object {
  std::string_view className() const noexcept override { return "Nil Sentinel"; }
  std::string toText() const override { return "Nil Sentinel"; }
};

Value withoutMark(const Value& value) { return value.as<TakenOut>() ? Value() : value; }

}  // namespace

Value Overlay::operator[](const Value& field) const {
  const Value& change = changes_[field];
  return change.isAbsent() ? record_[field] : withoutMark(change);
}

void Overlay::set(const Value& field, const Value& value) {
  changes_.set(field, value.isAbsent() ? Value(make<TakenOut>()) : value);
}

void simpleApplyOverlay(Table target, const Table& source) {
  // For a marked field this sets an absent value, which removes the field from the target.
  for (auto [field, value] : source) target.set(field, withoutMark(value));
}

}  // namespace talvo::HxImport
