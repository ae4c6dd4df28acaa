#pragma once

// The preferences as they are stored: one table for all threads of the process, and a file that is
// written anew with each change. Killed at any moment, the process leaves the old preferences or
// the new ones.
//
// A file that can't be read is put aside, never written over; the log tells. When the file can't be
// written, the log tells too, and the change stays in memory until a later one is written.

#include <map>
#include <mutex>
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

 private:
  void read();
  void putAside();
  void write();

  const std::string folder_;
  const std::string file_;
  std::mutex writing_;  // held while the file is read or written; only its holder changes values_
  bool isRead_ = false;
  mutable std::mutex mutex_;
  std::map<std::string, PlainValues, std::less<>> values_;
};

}  // namespace talvo
