#pragma once

// How one list became another that is alike but for a few places, such as the photos of a grid when
// some come in.

#include <cstddef>
#include <vector>

namespace talvo {

/// Items that have gone from a place in the list before, and those in their place now.
struct ListChange {
  size_t old, gone;
  size_t next, come;
};

/// All changes, the first one first. `isSame(old, next)` compares an item of the list before with
/// one of the list now.
template <class F>
std::vector<ListChange> listChanges(size_t before, size_t now, F isSame) {
  std::vector<ListChange> changes;
  size_t old = 0, next = 0;
  size_t patience = now;  // a list in another order isn't worth a long search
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
