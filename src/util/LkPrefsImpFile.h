#pragma once

// The preferences as they are stored: one table for all threads of the process, and a file that is
// written anew with each change. Killed at any moment, the process leaves the old preferences or
// the new ones.
//
// A file that can't be read is put aside, never written over; the log tells. When the file can't be
// written, the log tells too, and the change stays in memory until `recover` or a later change has
// written it.

#include <atomic>
#include <map>
#include <mutex>
#include <set>
#include <string>

#include "core/PlainValues.h"

namespace talvo {

class LkPrefsImpFile {
 public:
  LkPrefsImpFile();

  /// Absent for a key that isn't stored. Never waits for the disk.
  Value getValue(std::string_view key) const;
  /// An absent value removes the key. Raises an Error for a table, a function or an object.
  void setValue(std::string_view key, const Value& value);

  /// Whether the file was read, and has all that was set since.
  bool isCurrent() const noexcept { return isCurrent_; }
  /// Tries again what the disk has refused; tells whether it worked.
  bool recover();

 private:
  void read();
  void putAside();
  bool write();
  void report(const std::string& message);

  const std::string folder_;
  const std::string file_;
  std::mutex writing_;  // held while the file is read or written; only its holder changes values_
  bool isRead_ = false;
  std::atomic<bool> isCurrent_ = false;
  std::set<std::string> reported_;  // since the disk worked last; nothing is told twice
  mutable std::mutex mutex_;
  std::map<std::string, PlainValues, std::less<>> values_;
};

}  // namespace talvo
