#pragma once

// The data of the service, in one folder: a database, and beside it the photos' files, each named
// by the SHA-256 of its bytes. A device may delete its file of a photo once the service has it.
// So nothing is confirmed before it would survive a kill and a power failure: a file gets its name
// when it is complete, and only then does the database refer to it.
//
// A file is deleted only after a change has asked for that, and if nothing refers to it. Files that
// the database doesn't know at all are left alone. So the photos aren't lost even if the database
// is.

#include <set>
#include <string>

#include "database/LkDatabase.h"
#include "platform/Files.h"

namespace talvo::cloud {

class Storage {
 public:
  /// Creates the folder if it is missing. Nobody else can use it as long as this object exists.
  explicit Storage(const std::string& folder);
  ~Storage() { database_->close(); }

  LkDatabase& database() noexcept { return *database_; }

  /// Runs the work in a transaction, which is rolled back if the work throws. Then deletes the
  /// files that it has passed to `deleteLater`.
  template <class F>
  auto change(F&& work) {
    struct Sweep {
      Storage& storage;
      ~Sweep() { storage.deleteUnreferenced(); }
    } sweep{*this};
    return database_->withTransactionDo(work);
  }

  /// Returns the time for a change. It is later than every other time that was ever returned,
  /// whatever the clock says. Call this in the transaction of the change.
  std::string nextTime();

  // Files.

  /// Stores bytes in a file and returns its name. Call this in the transaction that refers to the
  /// file.
  std::string store(std::string_view bytes);
  /// Does the same with the contents of several files, in this order.
  std::string join(const std::vector<std::string>& names);
  SharedBytes open(const std::string& name);

  /// Deletes all revisions of an asset, its files, and its unfinished uploads. Without an asset,
  /// deletes those of the whole catalog. Files that copies of the asset also use are kept.
  void deleteBinaries(std::string_view catalog, std::optional<std::string_view> asset = {});
  /// Makes sure that a file is deleted after the transaction, unless the database still refers to
  /// it then.
  void deleteLater(const std::string& name);

 private:
  std::string pathOf(const std::string& name) const { return folder_ + "/" + name; }
  std::string write(const std::vector<SharedBytes>& pieces);
  bool isReferenced(const std::string& name);
  void deleteUnreferenced() noexcept;

  Files& files_;
  std::string folder_;
  Ref<LkDatabase> database_;
  std::set<std::string> toDelete_;  // files to delete; the database has the list too
};

}  // namespace talvo::cloud
