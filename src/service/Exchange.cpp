/*
 * Takes requests apart, merges changes into stored tables and builds responses. The constructor
 * reads only the URL; the body is checked and decoded anew on each call of `json`, `fields` or
 * `form`, so a malformed body is noticed only when it is asked for. Unacceptable input ends in a
 * thrown Refusal, whose `response` turns it into an answer.
 */
#include "service/Exchange.h"

#include <algorithm>

#include "core/Contains.h"
#include "core/HxArguments_uuid.h"
#include "core/JsonNull.h"
#include "kernel/NyUri.h"
#include "util/Json.h"
#include "util/LkJsonDecoder.h"
#include "util/LkJsonEncoder.h"
#include "util/LkStringUtils.h"

namespace talvo::cloud {

namespace {

constexpr size_t kLargestRecord = 1 << 20;  // in bytes
constexpr int kDeepestRecord = 50;

// Counts down one level per nested table: starting from 50, a table at level 50 still passes, and
// one at level 51 is refused even if it is empty.
void checkDepth(const Table& table, int deepest) {
  if (deepest == 0) refuseAsInvalid();
  for (auto [key, value] : table)
    if (value.isTable()) checkDepth(value.table(), deepest - 1);
}

// Splits before unescaping, so that an escaped "&" or "=" stays part of a name or value. Pieces
// without "=" are dropped, and of equal names the last one counts: "a=1&b&a=2=3" gives only `a`
// with "2=3".
NamedTexts fieldsOf(std::string_view text) {
  NamedTexts fields;
  for (const std::string& field : LkStringUtils::split(text, "&")) {
    size_t equals = field.find('=');
    if (equals != field.npos)
      fields[NyUri::decode(field.substr(0, equals))] = NyUri::decode(field.substr(equals + 1));
  }
  return fields;
}

}  // namespace

HttpResponse Refusal::response() const {
  if (code == none) return emptyAnswer(status);
  return jsonAnswer(status, Table{{"code", static_cast<int>(code)}, {"description", message()}},
                    {{"X-Result-Code", std::to_string(code)}});
}

void refuseAsInvalid() { throw Refusal(400, Refusal::invalid, "Input Validation Error"); }
void refuseAsUnknown(const std::string& description) {
  throw Refusal(404, Refusal::unknown, description);
}

Exchange::Exchange(const HttpRequest& request) : request(request) {
  NyUri uri(request.url);
  path = uri.rawPath;
  if (uri.query) query_ = fieldsOf(*uri.query);
}

std::string Exchange::query(std::string_view name) const {
  auto found = query_.find(name);
  return found == query_.end() ? "" : found->second;
}

std::vector<std::string> Exchange::assetIds() const {
  std::vector<std::string> assets = LkStringUtils::split(query("asset_ids"), ";");
  if (!std::ranges::all_of(assets, isId)) refuseAsInvalid();
  return assets;
}

Table Exchange::json() const {
  std::string_view text = request.body.view();
  if (text.size() > kLargestRecord) refuseAsInvalid();
  Value value;
  try {
    value = LkJsonDecoder::decodeWebSafeJson(text, /*quiet=*/true);
  } catch (const Error&) {
    refuseAsInvalid();
  }
  if (!value.isTable()) refuseAsInvalid();
  checkDepth(value.table(), kDeepestRecord);
  return value.table();
}

// The elements of an array have numbers as keys, so they fail the test for a text key, and an
// array gives an empty table.
Table Exchange::fields() const {
  Table fields;
  for (auto [key, value] : json()) {
    constexpr std::string_view kReserved[] = {
        "base",  "created", "created_by",     "deleted",   "deleted_by", "id",
        "links", "type",    "link_templates", "resources", "updated"};
    if (key.isText() && !key.text().starts_with('_') && !contains(kReserved, key.text()))
      fields.set(key, value);
  }
  return fields;
}

NamedTexts Exchange::form() const {
  if (request.body.view().size() > kLargestRecord) refuseAsInvalid();
  return fieldsOf(request.body.view());
}

bool isId(std::string_view text) noexcept { return HxArguments_uuid::isUuid(text); }

std::string checkedId(const Value& id) {
  if (!id.isText() || !isId(id.text())) refuseAsInvalid();
  return std::string(id.text());
}

bool isName(std::string_view text) noexcept {
  return !text.empty() && text.size() <= 64 &&
         std::ranges::all_of(text, LkStringUtils::isWordCharacter);
}

// With {"a":1,"b":[1,2,3]} stored, the changes {"a":null,"b":[null,5]} give {"b":[1,5]}: a list
// takes its length from the change, not from what is stored.
Table changedBy(const Table& stored, const Table& changes) {
  auto isList = [](const Table& table) { return table.length() == table.count(); };
  Table result = stored.copy();
  for (auto [key, value] : changes) {
    const Value& before = stored[key];
    if (JsonNull::isNull(value)) {
      result.set(key, {});
    } else if (!value.isTable() || (before.isTable() && value.table().empty())) {
      result.set(key, value.isTable() ? before : value);
    } else if (isList(value.table())) {
      Table list;
      for (const Value& element : value.table().items()) {
        // The new list grows by one per round, so its length plus 1 is the position, counted from
        // 1, that this element will take. A null past the end of the stored list has nothing to
        // keep and stays null.
        const Value& old = before.isTable() ? before.table()[list.length() + 1] : Args::kAbsent;
        list.append(JsonNull::isNull(element) && !old.isAbsent() ? old : element);
      }
      result.set(key, list);
    } else {
      // An object replaces a stored list or plain value instead of being merged with it. Merging
      // into an empty table even then strips its nulls: {"x":{"y":null}} leaves an empty `x`.
      result.set(key,
                 changedBy(before.isTable() && !isList(before.table()) ? before.table() : Table(),
                           value.table()));
    }
  }
  return result;
}

Table linkTo(const Value& address) { return Table{{"href", address}}; }

HttpResponse emptyAnswer(int status, HttpHeaders headers) {
  return {.status = status, .headers = std::move(headers), .body = {}};
}

HttpResponse jsonAnswer(int status, const Value& value, HttpHeaders headers) {
  headers.add("Content-Type", "application/json");
  return {.status = status,
          .headers = std::move(headers),
          .body = LkJsonEncoder::encodeWebSafeJson(value)};
}

}  // namespace talvo::cloud
