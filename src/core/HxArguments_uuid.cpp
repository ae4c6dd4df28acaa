/*
 * Checks the text first, so the unbounded copy writes exactly 32 characters.
 */
#include "core/HxArguments_uuid.h"

#include <algorithm>

talvo::Uuid::Uuid(std::string_view text) {
  if (!HxArguments_uuid::isUuid(text)) throw Error("Not a uuid: " + std::string(text));
  std::ranges::copy(text, digits_.begin());
}
