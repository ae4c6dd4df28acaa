#include "database/QueryProfile.h"

#include <algorithm>

#include "core/Format.h"

namespace talvo {

namespace {

/// Continues the column of SQL texts on the next line.
const std::string kNextLine = "\n" + std::string(48, ' ');

/// Once there are this many records, a new combination of statements is counted under plain
/// "COMMIT".
constexpr size_t kMostRecords = 1000;

std::string indented(std::string_view sql) {
  constexpr std::string_view kBlanks = " \t\n\v\f\r";
  std::string result;
  while (true) {
    size_t end = sql.find('\n');
    result += sql.substr(0, end);
    if (end == sql.npos) return result;
    result += kNextLine;
    sql.remove_prefix(std::min(sql.find_first_not_of(kBlanks, end), sql.size()));
  }
}

}  // namespace

void QueryProfile::add(std::string_view sql, double seconds) {
  std::string label(sql);
  if (sql == "COMMIT") {
    std::string detailed = describeCommit();
    if (records_.size() < kMostRecords || records_.contains(detailed)) label = detailed;
  } else {
    ++inTransaction_[label];
  }
  Record& record = records_[label];
  record.min = record.count == 0 ? seconds : std::min(record.min, seconds);
  record.max = std::max(record.max, seconds);
  record.total += seconds;
  ++record.count;
}

std::string QueryProfile::describeCommit() const {
  std::string label = "COMMIT :: queries were:";
  for (auto& [sql, times] : inTransaction_) {
    label += kNextLine;
    if (times > 1) label += "(" + std::to_string(times) + " times) : ";
    label += sql;
  }
  return label;
}

std::string QueryProfile::report(
    std::string_view path,
    const std::function<std::vector<std::string>(const std::string&)>& planOf) const {
  constexpr int kPlans = 10;
  std::vector<std::pair<std::string, Record>> slowestFirst(records_.begin(), records_.end());
  std::ranges::stable_sort(slowestFirst, std::greater(),
                           [](auto& entry) { return entry.second.total; });

  std::string report = "\nQUERY PROFILE SUMMARY FOR DATABASE " + std::string(path) +
                       "\n\n   Count       Min       Max       Total  SQL"
                       "\n--------  --------  --------  ----------  -------------\n\n";
  int line = 0;
  for (auto& [sql, record] : slowestFirst) {
    if (sql.starts_with("EXPLAIN ")) continue;  // somebody has looked at a plan
    report += formatText("%8.0f  %8.3f  %8.3f  %10.3f  %s\n", record.count, record.min, record.max,
                         record.total, indented(sql));
    if (++line <= kPlans && !sql.starts_with("COMMIT")) {
      std::vector<std::string> plan = planOf(sql);
      for (const std::string& step : plan) report += kNextLine + step;
      if (!plan.empty()) report += "\n";
    }
    report += "\n";
  }
  return report;
}

}  // namespace talvo
