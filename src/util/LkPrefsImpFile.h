#pragma once

// Stores the preferences: in a table that all threads of the process share, and in a file, which is
// replaced after each change. If the process is killed, the file contains either the old
// preferences or the new ones.
//
// The file is Preferences/preferences.hxprefs in the folder "zorvaAppData". It is the text of one
// table (core/LkTableArchiving.h):
//
//   {
//   	DownloadOriginals = false,
//   	currentUserId = "076bcf09a0e340bf883f7170ceabbf97",
//   }
//
// A file that can't be read is renamed and kept, never overwritten. If the file can't be written,
// changes stay in memory until `save` or a later change succeeds in writing it. Both problems are
// logged.

#include <atomic>
#include <map>
#include <string>

#include "core/Mutex.h"
#include "core/PlainValues.h"

namespace talvo {

class LkPrefsImpFile {
 public:
  LkPrefsImpFile();

  /// Returns the value of a key; an absent value if it isn't set. Never waits for the disk.
  Value getValue(std::string_view key) const;
  /// Sets a key, or removes it if the value is absent. Returns the previous value. Raises an Error
  /// for a table, a function or an object.
  Value setValue(std::string_view key, const Value& value);

  /// Returns whether the file was read successfully and contains all changes since.
  bool isSaved() const noexcept { return isSaved_; }
  /// Tries again to read and write the file if that failed. Returns whether it is up to date now.
  bool save();

 private:
  void read() REQUIRES(writing_);
  void putAside() REQUIRES(writing_);
  bool write() REQUIRES(writing_);

  const std::string folder_;
  const std::string file_;
  Mutex writing_;  // held while the file is read or written, and while a value is changed
  bool isRead_ GUARDED_BY(writing_) = false;
  std::atomic<bool> isSaved_ = true;
  mutable Mutex mutex_;
  std::map<std::string, PlainValues, std::less<>> values_ GUARDED_BY(mutex_);
};

}  // namespace talvo
