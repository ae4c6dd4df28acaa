#pragma once

// Loops that go on when one item fails.

#include <iterator>
#include <memory>
#include <optional>
#include <string>

#include "core/Error.h"

namespace talvo::LkPCallLoops {

/// Calls `action` with each item that `next` gives, until it gives none (an empty Ref, pointer or
/// optional). When an item fails, its error goes to `onError(message, item)` and the loop goes on.
/// An error of `next` or of `onError` ends the loop and is given back.
///
/// The protected region is entered anew only after a failure, so items that succeed cost nothing
/// for it.
template <class Next, class Action, class OnError>
std::optional<std::string> pdrain(Next next, Action action, OnError onError) {
  for (;;) {
    decltype(next()) item{};
    bool isRunning = false;
    try {
      while ((item = next())) {
        isRunning = true;
        action(item);
        isRunning = false;
      }
      return std::nullopt;
    } catch (...) {
      std::string message = currentErrorMessage();
      if (!isRunning) return message;
      try {
        onError(message, item);
      } catch (...) {
        return currentErrorMessage();
      }
    }
  }
}

/// The same over the elements of a container.
template <class Container, class Action, class OnError>
std::optional<std::string> pdoWithIterator(Container& container, Action action, OnError onError) {
  auto next = std::begin(container);
  return pdrain([&] { return next == std::end(container) ? nullptr : std::addressof(*next++); },
                [&](auto* element) { action(*element); },
                [&](const std::string& message, auto* element) { onError(message, *element); });
}

}  // namespace talvo::LkPCallLoops
