#include "util/LkJsonDecoder.h"

#include "core/HxDebugTraceback.h"
#include "core/JsonNull.h"
#include "core/PlainValues.h"
#include "core/Universe.h"
#include "util/Json.h"

namespace talvo::LkJsonDecoder {

namespace {

/// Returns the text after "while(1){}", which may contain white space except between the braces.
/// Returns the whole text if it doesn't begin with that.
std::string_view withoutGuard(std::string_view text) noexcept {
  std::string_view rest = text;
  auto skipSpace = [&] {
    rest.remove_prefix(std::min(rest.find_first_not_of(" \t\n\v\f\r"), rest.size()));
  };
  for (std::string_view token : {"while", "(", "1", ")", "{}"}) {
    skipSpace();
    if (!rest.starts_with(token)) return text;
    rest.remove_prefix(token.size());
  }
  skipSpace();
  return rest;
}

Value strip(const Value& value) {
  return value.isTable() ? Value(stripJsonNullFromTable(value.table())) : value;
}

Outcome decodeData(const Outcome& outcome, Value (*decode)(const Value&)) {
  if (!outcome.isData()) return outcome;
  Values values{decode(outcome[0])};
  values.append(outcome.values().from(1));
  return Outcome("data", values);
}

}  // namespace

Value decodeWebSafeJson(const Value& text, bool quiet) {
  auto* blob = text.as<DataBlob>();
  if (!blob && !text.isText()) return text;
  std::string_view bytes = blob ? blob->view() : text.text();
  if (!bytes.empty()) return Json::to_value(withoutGuard(bytes));
  if (!quiet)
    Universe::current().process().print("attempted to parse empty JSON string at " +
                                        HxDebugTraceback::traceback().toText());
  return Table();
}

Table stripJsonNullFromTable(Table table) {
  for (auto [key, value] : table) {
    if (JsonNull::isNull(value)) {
      table.set(key, {});
    } else if (value.isTable()) {
      stripJsonNullFromTable(value.table());
    }
  }
  return table;
}

Value decodeWebSafeJson_stripNull(const Value& text) { return strip(decodeWebSafeJson(text)); }

Value decodeWebSafeJson_stripNull_ignoreEmpty(const Value& text) {
  return strip(decodeWebSafeJson(text, true));
}

Outcome decodeWebSafeJson_stripNullP(const Outcome& outcome) {
  return decodeData(outcome, decodeWebSafeJson_stripNull);
}

Outcome decodeWebSafeJson_stripNull_ignoreEmptyP(const Outcome& outcome) {
  return decodeData(outcome, decodeWebSafeJson_stripNull_ignoreEmpty);
}

}  // namespace talvo::LkJsonDecoder
