#include "core/Usage.h"

#include "core/HxArguments_uuid.h"

namespace talvo {

namespace {

/// Removes the first name from a list of names and returns it.
std::string_view nextName(std::string_view& names) {
  size_t end = std::min(names.find(','), names.size());
  std::string_view name = names.substr(0, end);
  names.remove_prefix(std::min(end + 1, names.size()));
  name.remove_prefix(std::min(name.find_first_not_of(' '), name.size()));
  return name;
}

}  // namespace

std::string Usage::toText() const {
  std::string text(name());
  std::string_view names = detail::namesIn(call_);
  const char* before = "(";
  for (const detail::ParameterCheck& check : checks_) {
    std::string argument(nextName(names));
    if (check.name == detail::checkOf<Args>().name) {
      argument += "...";
    } else if (check.name != Parameter<Value>::name) {
      argument += ": " + std::string(check.name);
      if (check.fits(Value())) argument = "[" + argument + "]";
    }
    text += before + argument;
    before = ", ";
  }
  return text + (checks_.empty() ? "()" : ")");
}

std::string Usage::misfitOf(Args values) const {
  std::string_view names = detail::namesIn(call_);
  for (size_t i = 0; i < checks_.size(); i++) {
    std::string name(nextName(names));
    const Value& value = values[i];
    if (checks_[i].fits(value)) continue;
    const bool isWrongId = value.isText() && checks_[i].name == Parameter<Uuid>::name;
    return toText() + ": " + name +
           (value.isAbsent()   ? " is missing"
            : isWrongId        ? " isn't 32 lower-case hexadecimal digits"
            : value.isNumber() ? " is " + value.toText()
                               : " is a " + std::string(value.kindName()));
  }
  return "";
}

}  // namespace talvo
