#include "catalog/EventGrouping.h"

#include <algorithm>
#include <unordered_map>

#include "core/HxTimer.h"
#include "core/LkLogging.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"
#include "util/LkDate.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using EventGrouping::Entry;

Log& eventsLog() { return LkLogging::log("ZuCatalogService :: events "); }
constexpr const char* kWithoutDay = " Skipping row without a displayDate ";

/// Returns whether the photos of a day belong to an event of the same name.
bool joins(std::string_view earlierDay, const Entry& event) {
  if (event.eventName.starts_with('~')) return false;
  auto gap = LkDate::differenceInDays(earlierDay, event.startDate);
  return gap && *gap <= EventGrouping::kEventCoalesceThreshold;
}

/// Logs how long the grouping took, if a diagnostic utility wants that. During an import, days are
/// grouped again and again.
void tellTime(double seconds) {
  HxDiagnosticLog::makeEnhancedRequestP("shouldPrintImportMetricsP",
                                        {"makeDateQueryBuilder", seconds})
      ->mapDataP([seconds](bool isWorthLogging) {
        if (isWorthLogging)
          LkLogging::log("ZuCatalogService :: metrics ")
              .debug("  makeDateQueryBuilder: Time spent = %.3f seconds", seconds);
      })
      ->runUntilDone();
}

}  // namespace

std::vector<Entry> EventGrouping::byDate(const Rows& rows) {
  const double begin = HxTimer::now();
  // If an earlier day joins an event, the event moves to the end of the list. Its old entry stays
  // behind as std::nullopt, so that the positions of the others don't change.
  std::vector<std::optional<Entry>> entries;
  std::unordered_map<std::string, size_t> events;  // position of each name's latest entry
  Log& log = eventsLog();
  for (auto [day, name, lower] : rows.as<std::string_view, std::string_view, std::string_view>()) {
    if (day.empty()) {
      log.debug(kWithoutDay);
      continue;
    }
    Entry entry{std::string(day), std::string(day), std::string(name), std::string(lower)};
    if (!name.empty()) {
      log.debug(" Event Name %s ", name);
      auto known = events.find(entry.eventNameLC);
      if (known != events.end() && joins(day, *entries[known->second])) {
        entry.endDate = entries[known->second]->endDate;
        entries[known->second].reset();
      }
      events[entry.eventNameLC] = entries.size();
    }
    entries.emplace_back(std::move(entry));
  }
  std::vector<Entry> result;
  for (auto& entry : entries)
    if (entry) result.push_back(std::move(*entry));
  tellTime(HxTimer::now() - begin);
  return result;
}

std::vector<Entry> EventGrouping::byEvent(const Rows& rows) {
  std::vector<Entry> events;
  Log& log = eventsLog();
  for (auto [day, name, lower] : rows.as<std::string_view, std::string_view, std::string_view>()) {
    if (day.empty() || name.empty() || lower.empty()) {
      log.debug(day.empty() ? kWithoutDay : " Skipping row without an event name ");
      continue;
    }
    log.debug(" Event Name %s ", name);
    if (!events.empty() && events.back().eventNameLC == lower && joins(day, events.back())) {
      events.back().startDate = day;
      events.back().eventName = name;
    } else {
      events.push_back({std::string(day), std::string(day), std::string(name), std::string(lower)});
    }
  }
  std::ranges::stable_sort(events, [](const Entry& a, const Entry& b) {
    return LkStringUtils::localizedStandardStringCompare(a.eventName, b.eventName) < 0;
  });
  return events;
}

}  // namespace talvo
