#pragma once

// What the service keeps, in one folder: a database, and beside it the photos' files, each named by
// the SHA-256 of its bytes. Devices delete a photo once the service has it, so nothing is confirmed
// before it outlasts a kill and a power failure: a file gets its name when it is whole, and the
// database speaks of it only then. What arrives in parts grows in a file with a name of its own.
//
// A file is deleted only after a change has given it up, and nothing else speaks of it. What the
// database doesn't know at all is left alone: should the database be lost, the photos aren't.

#include <map>
#include <set>
#include <string>

#include "database/LkDatabase.h"
#include "platform/Files.h"
#include "util/HxDigest.h"
#include "util/LkIdGenerator.h"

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
  SharedBytes open(const std::string& name);

  /// Bytes that arrived as a part of something larger, and where they lie.
  struct Part {
    std::string file;
    uint64_t start;
    uint64_t size;
  };
  /// Adds them to those of the same upload. To be used in the transaction that speaks of the part.
  Part keepPart(const std::string& upload, std::string_view bytes);
  SharedBytes open(const Part& part);
  /// Like `keep`, for an upload's parts in a row. Nothing is written when they came in this order,
  /// each once, and the service has run since the first.
  std::string join(const std::string& upload, const std::vector<Part>& parts);

  /// Gives up all files of an asset, and those of uploads that haven't ended; of all assets when no
  /// id is given.
  void deleteBinaries(std::string_view catalog, std::optional<std::string_view> asset = {});
  /// For a transaction that no longer speaks of the file, or may not.
  void giveUp(const std::string& name);

 private:
  /// A file to which parts are added, and the digest of all that it holds.
  struct Growing {
    std::string file = LkIdGenerator::uuidInLowercaseHex();
    uint64_t size = 0;
    HxDigest digest{"SHA256"};
  };
  std::string pathOf(const std::string& name) const { return folder_ + "/" + name; }
  std::string write(const std::vector<SharedBytes>& pieces);
  bool isSpokenOf(const std::string& name);
  void deleteGivenUp() noexcept;

  Files& files_;
  std::string folder_;
  Ref<LkDatabase> database_;
  std::set<std::string> givenUp_;           // and still there; the database has them too
  std::map<std::string, Growing> growing_;  // by upload, since the service runs
};

}  // namespace talvo::cloud
