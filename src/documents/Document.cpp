/*
 * Reads type, id and deletion mark of a document from either kind of store. The overlay store's
 * field is tried first, then the plain one.
 */
#include "documents/Document.h"

namespace talvo {

namespace {

// The overlay store has its own names for type and id.
constexpr Field<std::string_view> kOverlayStoreType{"_docType"};
constexpr Field<std::string_view> kType{"type"};
constexpr Field<std::string_view> kOverlayStoreId{"_docId"};
constexpr Field<std::string_view> kId{"_id"};

}  // namespace

// Without `_docType`, a `type` of "album" gives "album"; with neither field the result is empty.
std::string_view Document::typeOf(const Table& document) {
  if (auto type = kOverlayStoreType.in(document)) return *type;
  return kType.in(document).value_or("");
}

std::string_view Document::idOf(const Table& document) {
  if (auto id = kOverlayStoreId.in(document)) return *id;
  return kId.in(document).value_or("");
}

bool Document::isDeleted(const Table& document) { return document["_deleted"].isTrue(); }

}  // namespace talvo
