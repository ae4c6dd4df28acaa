#pragma once

// Values as people read them, in a few lines that fit a terminal:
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
//   Web Sharing                          a screen of sections and rows, each with what it stands
//   for
//     Allow Downloads   off              setAllowDownloads(on or off)
//
// A picture is drawn where there are colours; else it is "picture 432 × 288".
//
// A text stands in quotes only where it could be taken for something else. Fractions have four
// digits.

#include <string>
#include <vector>

#include "core/Value.h"
#include "tools/prompt/DrawPicture.h"

namespace talvo {

struct ReadableForm {
  size_t columns = 80;
  Colours colours = Colours::none;
  /// Leaves nothing out.
  bool showsAll = false;
};

std::vector<std::string> readableLines(const Value& value, const ReadableForm& form = {});
/// The same for names with their values, of which some may be absent.
using NamedValues = std::vector<std::pair<std::string, Value>>;
std::vector<std::string> readableLines(const NamedValues& values, const ReadableForm& form = {});

}  // namespace talvo
