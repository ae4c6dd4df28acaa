#pragma once

// Converts arrays and dictionaries of the host to values. The host can put them together on any of
// its threads, also where values can't be used.
//
//   HostData screens = HostArray{HostDictionary{{"width", 640}, {"name", nullptr}}, "none"};
//   Value value = LkHostDataEncoder::encode(screens);
//
// `HostArray{inner}` is only a copy if `inner` is a HostArray, too. An array that contains nothing
// but another array is `HostArray(1, inner)`.

#include <concepts>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "core/Value.h"

namespace talvo {

struct HostData;
using HostArray = std::vector<HostData>;
using HostDictionary = std::vector<std::pair<HostData, HostData>>;

/// Data of the host: null, a boolean, a number, a text, or a collection of these.
struct HostData {
  HostData(std::nullptr_t = nullptr) noexcept {}
  HostData(std::same_as<bool> auto truth) noexcept : data(truth) {}
  template <class T>
    requires(std::is_arithmetic_v<T> && !std::same_as<T, bool>)
  HostData(T number) noexcept : data(static_cast<double>(number)) {}
  HostData(std::convertible_to<std::string_view> auto const& text)
      : data(std::string(std::string_view(text))) {}
  HostData(HostArray array) : data(std::move(array)) {}
  HostData(HostDictionary dictionary) : data(std::move(dictionary)) {}

  std::variant<std::nullptr_t, bool, double, std::string, HostArray, HostDictionary> data;
};

namespace LkHostDataEncoder {

/// Converts an array to a list, and a dictionary to a table. Null leaves its position in the list
/// empty, and its key out of the table. Raises an Error for more levels than `kDeepestNesting`
/// (core/NestingLimit.h), and for a key that a table can't have.
Value encode(const HostData& data);

}  // namespace LkHostDataEncoder

}  // namespace talvo
