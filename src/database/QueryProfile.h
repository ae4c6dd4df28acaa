#pragma once

// What a database connection spends its time on: how often each statement ran and how long it took.
// Statements that were committed together also count together, under their COMMIT.

#include <functional>
#include <map>
#include <string>
#include <vector>

namespace talvo {

class QueryProfile {
 public:
  /// A statement has run.
  void add(std::string_view sql, double seconds);
  /// From here on statements belong to a transaction, until a COMMIT or ROLLBACK is added.
  void beginTransaction() { inTransaction_.clear(); }

  /// The summary, the slowest first. `planOf` gives the lines of a statement's query plan.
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
