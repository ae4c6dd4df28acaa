#include "docstore/Nesting.h"

#include "core/Error.h"

namespace talvo::Nesting {

namespace {

/// `room` is how many levels are left for tables within this one.
void check(const Table& table, int room) {
  for (auto [key, value] : table) {
    if (!value.isTable()) continue;
    if (room == 0)
      throw Error("Documents can't be nested deeper than " + std::to_string(kDeepest) + " levels");
    check(value.table(), room - 1);
  }
}

}  // namespace

void check(const Table& document) {
  constexpr int kForNotes = 5;
  for (auto [key, value] : document) {
    if (!value.isTable()) continue;
    bool isNote = key.isText() && key.text().starts_with('_');
    check(value.table(), kDeepest - 2 + (isNote ? kForNotes : 0));
  }
}

}  // namespace talvo::Nesting
