#pragma once

// The options of an operation, written as one text that the compiler checks:
//
//   void save(LkOptions<"replace | keepDates"> options);
//
//   save("replace | keepDates");  // "replase" wouldn't compile
//
// Names are separated by blanks and bars, and compared exactly.

#include <algorithm>
#include <cstdint>
#include <string_view>

#include "core/Error.h"

namespace talvo {

namespace detail {

template <size_t N>
struct OptionText {
  consteval OptionText(const char (&text)[N]) { std::copy_n(text, N, characters); }
  constexpr std::string_view view() const { return {characters, N - 1}; }
  char characters[N];
};

/// Removes the first name from an option text and returns it. Returns an empty text if there is
/// none.
constexpr std::string_view takeOption(std::string_view& options) {
  options.remove_prefix(std::min(options.find_first_not_of(" |"), options.size()));
  std::string_view name = options.substr(0, options.find_first_of(" |"));
  options.remove_prefix(name.size());
  return name;
}

}  // namespace detail

/// A set of options. `accepted` lists the names that are allowed, at most 32.
template <detail::OptionText accepted>
class LkOptions {
 public:
  template <size_t N>
  consteval LkOptions(const char (&options)[N]) : LkOptions(parse({options, N - 1})) {}
  /// Reads options from a text that is only known at run time. Raises an Error if a name isn't
  /// accepted.
  static constexpr LkOptions parse(std::string_view options) {
    LkOptions result;
    while (true) {
      std::string_view name = detail::takeOption(options);
      if (name.empty()) return result;
      result.given_ |= bitOf(name);
    }
  }

  /// Returns whether the option was given. Raises an Error if the name isn't accepted.
  constexpr bool has(std::string_view name) const { return (given_ & bitOf(name)) != 0; }

  /// Returns the one of these names that was given. Raises an Error if none or several were given.
  constexpr std::string_view exactlyOneOf(std::string_view names) const {
    if (names.find_first_not_of(" |") == names.npos)
      throw Error("Allowed set for LkOptions.exactlyOneOf should not be empty");
    std::string_view found;
    while (true) {
      std::string_view name = detail::takeOption(names);
      if (name.empty()) break;
      if (!has(name)) continue;
      if (!found.empty())
        throw Error("Options table has both key " + std::string(found) + " and key " +
                    std::string(name));
      found = name;
    }
    if (found.empty()) throw Error("Options table did not have any of the specified options");
    return found;
  }

 private:
  constexpr LkOptions() = default;

  static constexpr uint32_t bitOf(std::string_view name) {
    std::string_view names = accepted.view();
    for (uint32_t bit = 1;; bit <<= 1) {
      std::string_view known = detail::takeOption(names);
      if (known.empty()) throw Error("Invalid option: " + std::string(name));
      if (known == name) return bit;
    }
  }

  uint32_t given_ = 0;
};

}  // namespace talvo
