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

/// Takes the first name off an option text; gives an empty one when there is none.
constexpr std::string_view takeOption(std::string_view& options) {
  options.remove_prefix(std::min(options.find_first_not_of(" |"), options.size()));
  std::string_view name = options.substr(0, options.find_first_of(" |"));
  options.remove_prefix(name.size());
  return name;
}

}  // namespace detail

/// Some of the accepted names, of which there are at most 32.
template <detail::OptionText accepted>
class LkOptions {
 public:
  template <size_t N>
  consteval LkOptions(const char (&options)[N]) : LkOptions(parse({options, N - 1})) {}
  /// For a text that isn't in the code. Raises an Error for a name that isn't accepted.
  static constexpr LkOptions parse(std::string_view options) {
    LkOptions result;
    while (true) {
      std::string_view name = detail::takeOption(options);
      if (name.empty()) return result;
      result.given_ |= bitOf(name);
    }
  }

  constexpr bool has(std::string_view name) const { return (given_ & bitOf(name)) != 0; }

  /// The one of these names that was given. Raises an Error when there are several, or none.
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
