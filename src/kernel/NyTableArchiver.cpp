/*
 * Picks the writer by the kind of value, raises an Error for kinds that have no text form, and
 * ends either text with one line feed.
 */
#include "kernel/NyTableArchiver.h"

#include "core/Error.h"
#include "core/Literals.h"
#include "core/LkTableArchiving.h"

namespace talvo {

std::string NyTableArchiver(const Value& value) {
  std::string text;
  if (value.isTable()) {
    text = LkTableArchiving::simpleTableToChunkString(value.table());
  } else if (value.isBoolean() || value.isNumber() || value.isText()) {
    Literals::append(text, value);
  } else {
    throw Error("Cannot save a " + std::string(value.kindName()));
  }
  return text += '\n';
}

}  // namespace talvo
