#pragma once

// Formats values for people, in a few lines that fit a terminal:
//
//   title   Norway                       a record, one field a line
//   places  Oslo, Bergen
//
//   name         size                    a list of records: the first ten, and how many there are
//   IMG_1.jpg    2300000
//   ...
//   10 of 120
//
//   <!DOCTYPE html><html>…  (48213 characters)
//
//   Web Sharing                          a screen's sections and rows, with values and events
//     Allow Downloads   off              setAllowDownloads(on or off)
//
// A picture is drawn if the terminal has colours. Otherwise it is "picture 432 × 288".
//
// A text has quotes only if it could be mistaken for another value, such as a number. Fractions are
// rounded to four digits.

#include <string>
#include <vector>

#include "core/Value.h"
#include "tools/prompt/DrawPicture.h"

namespace talvo {

struct ReadableForm {
  size_t columns = 80;
  Colours colours = Colours::none;
  /// Shows all elements, and long texts in full.
  bool showsAll = false;
};

/// Returns the lines that show a value to people.
std::vector<std::string> readableLines(const Value& value, const ReadableForm& form = {});
/// Names with their values, some of which may be absent.
using NamedValues = std::vector<std::pair<std::string, Value>>;
/// Returns the lines that show several values with their names.
std::vector<std::string> readableLines(const NamedValues& values, const ReadableForm& form = {});

}  // namespace talvo
