/*
 * Splits an id at its tabs, or joins one. Dropping empty fields moves later ones up: "date\t\tx"
 * gives kind "date" and field 0 "x".
 */
#include "catalog/CollectionId.h"

#include "util/LkStringUtils.h"

namespace talvo {

CollectionId::CollectionId(std::string_view id) : fields(LkStringUtils::split(id, "\t")) {
  std::erase(fields, "");
  if (fields.empty()) return;
  kind = fields.front();
  fields.erase(fields.begin());
}

std::string CollectionId::make(std::initializer_list<std::string_view> fields) {
  return LkStringUtils::join(std::vector<std::string>(fields.begin(), fields.end()), "\t");
}

}  // namespace talvo
