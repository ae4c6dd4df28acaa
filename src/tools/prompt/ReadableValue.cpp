/*
 * Turns a value into lines of text for a terminal. `Writer::lines` picks a layout by the kind of
 * value: text, drawing, screen, grid of records, record or list. Records and plain lists call it
 * again for their contents, while grid cells, keys and short lists use the one-line form of
 * `inlineText`. The form's `showsAll` lifts the limits on rows, cells and columns, but screens
 * don't look at the form.
 */
#include "tools/prompt/ReadableValue.h"

#include <algorithm>
#include <cmath>

#include "core/Format.h"
#include "core/Literals.h"
#include "core/PlainValues.h"
#include "core/Table.h"
#include "tools/prompt/ScreenText.h"

namespace talvo {

namespace {

constexpr size_t kRows = 10;
constexpr size_t kWidestCell = 32;
constexpr size_t kWidestName = 48;
constexpr size_t kNarrowest = 20;  // the minimum width for deeply nested values

// An empty table doesn't count as a list. Nor does one that also has named fields, since it has
// more entries than its length: {1, 2, x = 3} is a record.
bool isList(const Table& table) { return table.length() > 0 && table.length() == table.count(); }

bool isListOfRecords(const Table& table) {
  return isList(table) && std::ranges::all_of(table.items(), [](const Value& item) {
           return item.isTable() && !item.table().empty() && !isList(item.table());
         });
}

bool isAmbiguous(std::string_view text) {
  if (text.empty() || text.front() == ' ' || text.back() == ' ') return true;
  if (text == "nil" || text == "true" || text == "false") return true;
  // Only parse texts that can be a number or a quoted text. Otherwise each text would cause an
  // error, at which a debugger may halt.
  if (text.find_first_of("0123456789.-\"") != 0) return false;
  // `read` moves the start of this copy past what it has parsed. Only a text that is used up
  // entirely, such as 12, needs quotes.
  std::string_view rest = text;
  try {
    Literals::read(rest);
  } catch (const Error&) {
    return false;
  }
  return rest.empty();
}

std::string numberText(double number) {
  bool isWhole = std::trunc(number) == number;
  // Whole numbers get up to 14 digits, so 2300000 stays as it is. Four decimals would turn
  // 0.00001234 into zeros, so tiny fractions keep four significant digits instead.
  std::string text = isWhole                   ? formatText("%.14g", number)
                     : std::abs(number) < 1e-3 ? formatText("%.4g", number)
                                               : formatText("%.4f", number);
  // 0.5 is formatted as 0.5000 and loses its zeros here. With an exponent, the last zeros belong
  // to the number: 1.5e-10 would become 1.5e-1.
  if (!isWhole && text.find('e') == text.npos) text.erase(text.find_last_not_of('0') + 1);
  return text;
}

/// Returns the value on one line. It may be somewhat longer than the limit, but huge values aren't
/// converted as a whole.
std::string inlineText(const Value& value, size_t limit) {
  if (value.isText()) {
    std::string_view text = value.text();
    // A character takes at most four bytes, so a longer text keeps at least limit + 1 characters,
    // enough for callers to see that it must be cut.
    std::string line = ScreenText::onOneLine(text.substr(0, 4 * limit + 4));
    return isAmbiguous(line) ? "\"" + line + "\"" : line;
  }
  if (auto* data = value.as<DataBlob>())
    return data->hasBeenOrWillBeClosed()
               ? "closed data"
               : "data of " + std::to_string(data->view().size()) + " bytes";
  if (value.isNumber()) return numberText(value.number());
  if (!value.isTable()) return ScreenText::onOneLine(value.toText());
  const Table table = value.table();
  const bool isRecord = !isList(table);
  std::string line;
  for (auto [key, item] : table) {
    if (!line.empty()) line += ", ";
    if (isRecord) line += inlineText(key, limit) + " = ";
    line += inlineText(item, limit);
    // More than 4 * limit bytes are more than limit characters, so a list that is broken off here
    // is normally too wide for `lines` to print as a complete one.
    if (line.size() > 4 * limit) break;
  }
  return "{" + line + "}";
}

/// Returns the sections of a value that describes a screen (models/TableView.h), or an empty table
/// for any other value.
Table sectionsOf(const Value& value) {
  if (!value.isTable()) return {};
  const Value& named = value.table()["sections"];
  const Table sections = named.isTable() ? named.table() : value.table();
  const bool areSections =
      isListOfRecords(sections) && std::ranges::all_of(sections.items(), [](const Value& section) {
        // `rows` must be there and hold only tables, but it may be empty, and so may each row.
        const Value& rows = section.table()["rows"];
        return rows.isTable() && std::ranges::all_of(rows.table().items(), &Value::isTable);
      });
  return areSections ? sections : Table();
}

/// Returns what a row of such a screen does: "setAllowDownloads(on or off)", "open loginInfo".
std::string purposeOf(const Table& row) {
  auto text = [&](const char* field) { return row[field].textOrEmpty(); };
  std::string call = text("event");
  if (!call.empty() && row["eventId"].isText()) call += "(\"" + text("eventId") + "\")";
  if (!call.empty() && row["valueType"] == "switch") call += "(on or off)";
  if (row["viaPromise"].isTrue() || row["tableModel"].isText())
    call = "open " + (call.empty() ? text("tableModel") : call);
  for (const char* field : {"prefKey", "url", "deleteModel", "deleteEvent"})
    if (call.empty()) call = text(field);
  // Actions that the app itself carries out have no event.
  if (call.empty() && !text("action").empty()) call = "(the app: " + text("action") + ")";
  return call;
}

class Writer {
 public:
  explicit Writer(const ReadableForm& form) : form_(form) {}

  std::vector<std::string> lines(const Value& value, size_t columns) const {
    // Each nested record takes its indent off the width. This keeps a readable rest, so deeply
    // nested values may go beyond the terminal's edge.
    columns = std::max(columns, kNarrowest);
    if (value.isText()) return text(value, columns);
    if (auto* picture = value.as<LkImage>()) {
      // The drawing can be empty, as it is without colours. The picture then falls through to its
      // one-line description.
      std::vector<std::string> drawing = drawPicture(*picture, columns, form_.colours);
      if (!drawing.empty()) return drawing;
    }
    if (!value.isTable() || value.table().empty()) return {inlineText(value, columns)};
    const Table table = value.table();
    // This must come before the check for records, since a list of sections is also a list of
    // records.
    if (Table sections = sectionsOf(value); !sections.empty()) return screen(table, sections);
    if (isListOfRecords(table)) return rows(table, columns);
    if (!isList(table)) {
      NamedValues named;
      for (auto [key, field] : table) named.emplace_back(inlineText(key, kWidestName), field);
      return fields(named, columns);
    }
    std::string line = inlineText(value, columns);
    // The outer braces are dropped, so they don't count against the width: at 40 columns, the line
    // may take 42 with them.
    if (ScreenText::columnsOf(line) <= columns + 2) return {line.substr(1, line.size() - 2)};
    return items(table, columns);
  }

  std::vector<std::string> fields(const NamedValues& fields, size_t columns) const {
    size_t indent = 0;
    for (auto& [name, value] : fields) indent = std::max(indent, ScreenText::columnsOf(name));
    // The cap keeps one long name from pushing all values far to the right. If the widest name has
    // 6 columns, values start after 8 and get 32 of 40.
    indent = std::min(indent, kWidestName) + 2;
    std::vector<std::string> result;
    for (auto& [name, value] : fields) {
      // The width is unsigned, so a larger indent must not be subtracted as it is: the result
      // would wrap around to a huge width.
      std::vector<std::string> below = lines(value, columns - std::min(columns, indent));
      if (below.size() == 1) {
        // A name beyond the cap isn't shortened, so the two blanks are added before padding to
        // keep it apart from its value.
        result.push_back(ScreenText::pad(name + "  ", indent) + below[0]);
      } else {
        result.push_back(name);
        for (const std::string& line : below) result.push_back("  " + line);
      }
    }
    return result;
  }

 private:
  /// Lists the sections of a screen, with each row's title, value and purpose.
  static std::vector<std::string> screen(const Table& screen, const Table& sections) {
    constexpr size_t kTitle = 28, kValue = 28;
    std::vector<std::string> result;
    if (screen["title"].isText()) result.push_back(ScreenText::onOneLine(screen["title"].text()));
    for (const Value& each : sections.items()) {
      const Table section = each.table();
      const Value& heading = section["title"];
      result.push_back(heading.isText() ? ScreenText::onOneLine(heading.text()) : "");
      for (const Value& entry : section["rows"].table().items()) {
        const Table row = entry.table();
        const Value& name = row[row["title"].isAbsent() ? "initialValue" : "title"];
        std::string title = name.isAbsent() ? "" : name.toText();
        if (row["accessory"] == "check") title += " ✓";
        Value value;
        // The test is for absence, so a `state` of false still counts as a value and becomes
        // "off".
        for (const char* field : {"valueTitle", "subtitle", "state"})
          if (value.isAbsent()) value = row[field];
        const std::string shown = value.isAbsent() ? ""
                                  : value == true  ? "on"
                                  : value == false ? "off"
                                                   : value.toText();
        std::string line = ScreenText::pad("  " + ScreenText::onOneLine(title), kTitle) +
                           ScreenText::pad(ScreenText::onOneLine(shown), kValue) +
                           ScreenText::onOneLine(purposeOf(row));
        // If the line is all blanks, the search returns `npos`, and `npos + 1` is 0, so everything
        // is erased.
        line.erase(line.find_last_not_of(' ') + 1);
        if (!line.empty()) result.push_back(line);  // an empty row isn't known yet
      }
    }
    return result;
  }

  std::vector<std::string> text(const Value& value, size_t columns) const {
    if (form_.showsAll) return ScreenText::linesOf(value.text());
    std::string line = inlineText(value, columns);
    if (ScreenText::columnsOf(line) <= columns) return {line};
    // Counts the bytes that don't continue a UTF-8 character, in the whole text rather than in the
    // shortened line: "北京" has 6 bytes but 2 characters.
    size_t characters =
        std::ranges::count_if(value.text(), [](char c) { return (c & 0xc0) != 0x80; });
    std::string size = "  (" + std::to_string(characters) + " characters)";
    // At 40 columns, "  (1007 characters)" takes 19, which leaves 21 for the text and its "…".
    return {ScreenText::cut(line, columns - std::min(columns, size.size())) + size};
  }

  std::vector<std::string> items(const Table& list, size_t columns) const {
    std::vector<std::string> result;
    for (const Value& item : shown(list))
      for (const std::string& line : lines(item, columns)) result.push_back(line);
    addCount(result, list);
    return result;
  }

  std::vector<std::string> rows(const Table& list, size_t columns) const {
    // The columns are the fields of all rows that are shown.
    Table names;
    for (const Value& row : shown(list))
      for (auto [key, value] : row.table()) names.set(key, true);

    // The first line is for the field names. The grid is built column by column, so each line
    // grows by one cell at a time.
    std::vector<std::string> result(shown(list).size() + 1);
    std::string hidden;
    for (auto [key, _] : names) {
      std::vector<std::string> column{inlineText(key, kWidestCell)};
      for (const Value& row : shown(list)) {
        const Value& cell = row.table()[key];
        column.push_back(cell.isAbsent() ? "" : inlineText(cell, kWidestCell));
        if (!form_.showsAll) column.back() = ScreenText::cut(column.back(), kWidestCell);
      }
      size_t width = 0;
      for (const std::string& cell : column) width = std::max(width, ScreenText::columnsOf(cell));
      size_t used = ScreenText::columnsOf(result[0]);
      // The first column is shown however wide it is. A column that doesn't fit is skipped, but
      // later ones may still fit: at 40 columns, after a `caption` that uses 9, a `description` of
      // 32 is hidden, and a `name` of 10 is shown.
      if (!form_.showsAll && used > 0 && used + width > columns) {
        hidden += (hidden.empty() ? "" : ", ") + column[0];
        continue;
      }
      for (size_t i = 0; i < column.size(); i++)
        result[i] += ScreenText::pad(std::move(column[i]), width + 2);
    }
    for (std::string& line : result) line.erase(line.find_last_not_of(' ') + 1);
    addCount(result, list);
    if (!hidden.empty()) result.push_back(ScreenText::cut("also: " + hidden, columns));
    return result;
  }

  Args shown(const Table& list) const {
    Args items = list.items();
    return form_.showsAll ? items : Args(items.begin(), std::min(items.size(), kRows));
  }
  void addCount(std::vector<std::string>& lines, const Table& list) const {
    size_t count = shown(list).size();
    if (count < list.length())
      lines.push_back(std::to_string(count) + " of " + std::to_string(list.length()));
  }

  const ReadableForm& form_;
};

}  // namespace

std::vector<std::string> readableLines(const Value& value, const ReadableForm& form) {
  return Writer(form).lines(value, form.columns);
}

std::vector<std::string> readableLines(const NamedValues& values, const ReadableForm& form) {
  return Writer(form).fields(values, form.columns);
}

}  // namespace talvo
