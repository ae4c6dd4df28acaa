#pragma once

// What the service keeps, in one folder: a database, and beside it the photos' files, each named by
// the SHA-256 of its bytes. Devices delete a photo once the service has it, so nothing is confirmed
// before it outlasts a kill and a power failure: a file gets its name when it is whole, and the
// database speaks of it only then.
//
// A file is deleted only after a change has given it up, and nothing else speaks of it. What the
// database doesn't know at all is left alone: should the database be lost, the photos aren't.

#include <set>
#include <string>

#include "database/LkDatabase.h"
#include "platform/Files.h"

namespace talvo::cloud {

class Storage {
 public:
  /// Makes the folder if it is missing. Nobody else can use it until the storage has gone.
  explicit Storage(const std::string& folder);
  ~Storage() { database_->close(); }

  LkDatabase& database() noexcept { return *database_; }

  /// Runs the work in a transaction; whatever it throws undoes it.
  template <class F>
  auto change(F&& work) {
    struct Sweep {
      Storage& storage;
      ~Sweep() { storage.deleteGivenUp(); }
    } sweep{*this};
    return database_->withTransactionDo(work);
  }

  /// The time of a change: later than every other that was ever given, whatever the clock says. To
  /// be used in the transaction of that change.
  std::string nextTime();

  // Files.

  /// Gives the name. To be used in the transaction that speaks of it.
  std::string keep(std::string_view bytes);
  /// The same for the bytes of several files in a row.
  std::string join(const std::vector<std::string>& names);
  SharedBytes open(const std::string& name);
  /// Gives up all files of an asset, and those of uploads that haven't ended; of all assets when no
  /// id is given.
  void deleteBinaries(std::string_view catalog, std::optional<std::string_view> asset = {});
  /// For a transaction that no longer speaks of the file, or may not.
  void giveUp(const std::string& name);

 private:
  std::string pathOf(const std::string& name) const { return folder_ + "/" + name; }
  std::string write(const std::vector<SharedBytes>& pieces);
  bool isSpokenOf(const std::string& name);
  void deleteGivenUp() noexcept;

  Files& files_;
  std::string folder_;
  Ref<LkDatabase> database_;
  std::set<std::string> givenUp_;  // by the present change; the database has them too
};

}  // namespace talvo::cloud
