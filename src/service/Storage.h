#pragma once

// The data of the service, in one folder: a database, and beside it the photos' files, each named
// by the SHA-256 of its bytes. A device may delete its file of a photo once the service has it.
// So nothing is confirmed before it would survive a kill and a power failure: a file gets its name
// when it is complete, and only then does the database refer to it. The parts of an upload are
// added to a file with another name.
//
// A file is deleted only after a change has asked for that, and if nothing refers to it. Files that
// the database doesn't know at all are left alone. So the photos aren't lost even if the database
// is.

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
  SharedBytes open(const std::string& name);

  /// One part of an upload: the file that contains it, and its position there.
  struct Part {
    std::string file;
    uint64_t start;
    uint64_t size;
  };
  /// Adds bytes to the file of their upload. Call this in the transaction that refers to the part.
  Part appendPart(const std::string& upload, std::string_view bytes);
  /// Returns whether the part's bytes still exist. Earlier releases delete the files of parts when
  /// they open this folder, because they store parts in another table.
  bool has(const Part& part);
  SharedBytes open(const Part& part);
  /// Joins the parts of an upload in this order, and returns the name of the file as `store` does.
  /// Nothing is copied if the parts arrived in this order, each once, and the service hasn't been
  /// restarted since the first.
  std::string join(const std::string& upload, const std::vector<Part>& parts);

  /// Deletes all revisions of an asset, its files, and its unfinished uploads. Without an asset,
  /// deletes those of the whole catalog. Files that copies of the asset also use are kept.
  void deleteBinaries(std::string_view catalog, std::optional<std::string_view> asset = {});
  /// Makes sure that a file is deleted after the transaction, unless the database still refers to
  /// it then.
  void deleteLater(const std::string& name);

 private:
  /// A file to which the parts of an upload are added, and the digest of its contents.
  struct Growing {
    std::string file = LkIdGenerator::uuidInLowercaseHex();
    uint64_t size = 0;
    HxDigest digest{"SHA256"};
  };
  std::string pathOf(const std::string& name) const { return folder_ + "/" + name; }
  std::string write(const std::vector<SharedBytes>& pieces);
  bool isReferenced(const std::string& name);
  void deleteUnreferenced() noexcept;

  Files& files_;
  std::string folder_;
  Ref<LkDatabase> database_;
  std::set<std::string> toDelete_;          // files to delete; the database has the list too
  std::map<std::string, Growing> growing_;  // by upload; only those since the last start
};

}  // namespace talvo::cloud
