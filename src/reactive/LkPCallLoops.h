#pragma once

// Loops that continue when processing one item fails.

#include <iterator>
#include <memory>
#include <optional>
#include <string>

#include "core/Error.h"

namespace talvo::LkPCallLoops {

/// Calls `action` with each item that `next` returns, until that returns an empty Ref, pointer or
/// std::optional. If `action` fails, calls `onError(message, item)` and continues with the next
/// item. If `next` or `onError` fails, the loop ends and returns the message of that error.
/// Otherwise it returns std::nullopt.
///
/// The loop only enters a `try` block again after a failure, so items that succeed have no extra
/// cost.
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

/// Calls `action` with each element of a container. If it fails for an element, calls
/// `onError(message, element)` and continues with the next one. Returns an error message only if
/// `onError` fails.
template <class Container, class Action, class OnError>
std::optional<std::string> pdoWithIterator(Container& container, Action action, OnError onError) {
  auto next = std::begin(container);
  return pdrain([&] { return next == std::end(container) ? nullptr : std::addressof(*next++); },
                [&](auto* element) { action(*element); },
                [&](const std::string& message, auto* element) { onError(message, *element); });
}

}  // namespace talvo::LkPCallLoops
