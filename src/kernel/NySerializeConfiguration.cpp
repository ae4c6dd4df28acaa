#include "kernel/NySerializeConfiguration.h"

#include "core/Format.h"
#include "core/Literals.h"

namespace talvo {

namespace {

bool isIdentifier(const Value& name) {
  if (!name.isText()) return false;
  std::string_view rest = name.text();
  return !Literals::readName(rest).empty() && rest.empty();
}

}  // namespace

std::string NySerializeConfiguration(const Configuration& configuration,
                                     const Configuration::Warn& warn) {
  std::string text = "-- This file will be re-written by ObKernel, do not edit.\n";
  for (auto [name, section] : configuration.sections()) {
    if (!isIdentifier(name)) {
      warn(formatText("key %s must be a valid identifier", name));
      continue;
    }
    for (auto [key, value] : section.table()) {
      if (!isIdentifier(key)) {
        warn(formatText("key %s in section %s must be a valid identifier", key, name));
      } else if (value.kind() >= Value::Kind::table) {
        warn(formatText("unsupported value type %s for key %s.%s", value, name, key));
      } else {
        text.append(name.text()).append(".").append(key.text()).append(" = ");
        Literals::append(text, value);
        text += '\n';
      }
    }
  }
  return text;
}

}  // namespace talvo
