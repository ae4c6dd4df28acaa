#pragma once

// Joins days that belong to the same event. An event is a name that the user gives to photos. Two
// of its days are joined if they are at most six days apart, unless the name begins with "~".

#include <string>
#include <vector>

#include "indexstore/Rows.h"

namespace talvo::EventGrouping {

/// The largest number of days from one day of an event to its next one.
inline constexpr int kEventCoalesceThreshold = 6;

/// One event with all its joined days; or a single day without an event, whose names are empty.
struct Entry {
  std::string startDate;
  std::string endDate;
  std::string eventName = {};
  std::string eventNameLC = {};
};

// Both functions take rows of three columns: day, event name, and event name in lower case.

/// Expects the latest day first, and within a day the rows with an event first. Returns the entries
/// in this order; an event stands where its earliest day was.
std::vector<Entry> byDate(const Rows& rows);
/// Expects rows sorted by event name, and for each event the latest day first. Returns the events
/// in the alphabetical order of the user's language.
std::vector<Entry> byEvent(const Rows& rows);

}  // namespace talvo::EventGrouping
