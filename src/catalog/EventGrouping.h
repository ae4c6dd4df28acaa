#pragma once

// Joins the days of an event. An event is a name that photos carry; its days belong together while
// no more than six days lie between them. A name that begins with "~" never joins another day.

#include <string>
#include <vector>

#include "indexstore/Rows.h"

namespace talvo::EventGrouping {

/// The largest gap between two days of one event.
inline constexpr int kEventCoalesceThreshold = 6;

/// A day without an event, whose name is then empty; or an event.
struct Entry {
  std::string startDate;
  std::string endDate;
  std::string eventName = {};
  std::string eventNameLC = {};
};

// Rows of day, event name, and that name in lower case.

/// Of days from the latest on, within a day those with an event first: an event stands at the place
/// of its first day.
std::vector<Entry> byDate(const Rows& rows);
/// Of events by their names, each from its latest day on. Gives them by name, as people sort.
std::vector<Entry> byEvent(const Rows& rows);

}  // namespace talvo::EventGrouping
