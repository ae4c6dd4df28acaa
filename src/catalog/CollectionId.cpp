#include "catalog/CollectionId.h"

#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using LkStringUtils::replaceAll;

// Only fields that would make the id ambiguous are escaped. All others stay as they are, so that
// ids from earlier releases remain valid.
constexpr std::string_view kTab = "%09";
constexpr std::string_view kPercent = "%25";

std::string escaped(std::string_view field) {
  std::string text(field);
  if (text.find('\t') == text.npos && text.find(kTab) == text.npos &&
      text.find(kPercent) == text.npos)
    return text;
  replaceAll(text, "%", kPercent);
  replaceAll(text, "\t", kTab);
  return text;
}

std::string unescaped(std::string_view field) {
  std::string text(field);
  replaceAll(text, kTab, "\t");
  replaceAll(text, kPercent, "%");
  return text;
}

}  // namespace

CollectionId::CollectionId(std::string_view id) {
  bool isFirst = true;
  while (!id.empty()) {
    std::string_view field = id.substr(0, id.find('\t'));
    id.remove_prefix(std::min(field.size() + 1, id.size()));
    if (field.empty()) continue;
    if (std::exchange(isFirst, false)) {
      kind = field;
    } else {
      fields.push_back(unescaped(field));
    }
  }
}

std::string CollectionId::make(std::initializer_list<std::string_view> fields) {
  std::string id;
  for (std::string_view field : fields) id += (id.empty() ? "" : "\t") + escaped(field);
  return id;
}

}  // namespace talvo
