#pragma once

// Measures what a database connection spends its time on: how often each statement ran and how long
// it took. A COMMIT is listed with the statements of its transaction.

#include <functional>
#include <map>
#include <string>
#include <vector>

namespace talvo {

class QueryProfile {
 public:
  /// Records that a statement has run once.
  void add(std::string_view sql, double seconds);
  /// Records that a transaction has begun. Its COMMIT will be listed with the statements added from
  /// now on.
  void beginTransaction() { inTransaction_.clear(); }

  /// Returns the summary as text, beginning with the statement that took the most time in all.
  /// `planOf` returns the lines of a statement's query plan.
  std::string report(
      std::string_view path,
      const std::function<std::vector<std::string>(const std::string&)>& planOf) const;

 private:
  struct Record {
    double count = 0;
    double min = 0;
    double max = 0;
    double total = 0;
  };
  std::string describeCommit() const;

  std::map<std::string, Record, std::less<>> records_;
  std::map<std::string, unsigned, std::less<>> inTransaction_;
};

}  // namespace talvo
