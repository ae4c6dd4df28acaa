#pragma once

// Arrays and dictionaries of the host, made into values of the logic. The host may put them
// together on a thread of its own, where there are no values.
//
//   HostData screens = HostArray{HostDictionary{{"width", 640}, {"name", nullptr}}, "none"};
//   Value value = LkHostDataEncoder::encode(screens);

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

/// Null, a boolean, a number, a text, or a collection of such.
struct HostData {
  HostData(std::nullptr_t = nullptr) noexcept {}
  HostData(std::same_as<bool> auto truth) noexcept : data(truth) {}
  template <class T>
  requires(std::is_arithmetic_v<T> && !std::same_as<T, bool>) HostData(T number)
  noexcept : data(static_cast<double>(number)) {}
  HostData(std::convertible_to<std::string_view> auto const& text)
      : data(std::string(std::string_view(text))) {}
  HostData(HostArray array) : data(std::move(array)) {}
  HostData(HostDictionary dictionary) : data(std::move(dictionary)) {}

  std::variant<std::nullptr_t, bool, double, std::string, HostArray, HostDictionary> data;
};

namespace LkHostDataEncoder {

/// An array becomes a list, in which null leaves its place empty; a dictionary a table without the
/// keys of null. Raises an Error for more than 100 levels, and for a key that no table can hold.
Value encode(const HostData& data);

}  // namespace LkHostDataEncoder

}  // namespace talvo
