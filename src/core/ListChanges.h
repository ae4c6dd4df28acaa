#pragma once

// Finds the differences between two versions of a list that are mostly equal, such as the photos of
// a grid before and after some were added.

#include <cstddef>
#include <vector>

namespace talvo {

/// One difference: the `gone` items of the old list that begin at index `old` were replaced by the
/// `come` items of the new list that begin at index `next`.
struct ListChange {
  size_t old, gone;
  size_t next, come;
};

/// Returns all differences, in the order of the lists. `before` is the length of the old list,
/// `now` that of the new one. `isSame(old, next)` compares the item at index `old` of the old list
/// with the one at index `next` of the new list. If the lists differ much, a difference can also
/// cover items that are equal.
template <class F>
std::vector<ListChange> listChanges(size_t before, size_t now, F isSame) {
  std::vector<ListChange> changes;
  size_t old = 0, next = 0;
  size_t patience = now;  // limits the search, which isn't worth much time if the order changed
  auto goOnAlike = [&](size_t gone, size_t come) {
    return old + gone < before && next + come < now && isSame(old + gone, next + come);
  };
  auto nextChange = [&]() -> ListChange {
    for (size_t count = 1; next + count <= now && patience > 0; count++, patience--) {
      if (goOnAlike(0, count)) return {old, 0, next, count};
      if (goOnAlike(count, 0)) return {old, count, next, 0};
      if (goOnAlike(count, count)) return {old, count, next, count};
    }
    return {old, before - old, next, now - next};
  };
  while (true) {
    while (goOnAlike(0, 0)) old++, next++;
    if (old == before && next == now) return changes;
    changes.push_back(nextChange());
    old += changes.back().gone;
    next += changes.back().come;
  }
}

}  // namespace talvo
