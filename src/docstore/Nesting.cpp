#include "docstore/Nesting.h"

#include "core/Error.h"
#include "docstore/SpecialKeys.h"

namespace talvo::Nesting {

namespace {

void check(const Value& value, int levels) {
  if (!value.isTable()) return;
  if (levels == 0) refuse();
  for (auto [key, inner] : value.table()) check(inner, levels - 1);
}

}  // namespace

int levelsUnder(const Value& key) {
  constexpr int kForNotes = 5;
  return kDeepest - 1 + (isNote(key) ? kForNotes : 0);
}

void refuse() {
  throw Error("Documents can't be nested deeper than " + std::to_string(kDeepest) + " levels");
}

void check(const Table& document) {
  for (auto [key, value] : document) check(value, levelsUnder(key));
}

}  // namespace talvo::Nesting
