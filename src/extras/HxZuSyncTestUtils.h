#pragma once

// For tests of what an app does with catalogs: an account and uploads that ask nobody, but answer
// what they are told to, and note what they were asked.
//
//   HxZuSyncTestUtils::Log log;
//   log.userGetPut.answer(url, Outcome::data("{}", Table{{"status_code", "200"}}));
//   Ref<ZuUser> ada = HxZuSyncTestUtils::makeFakeZuUser(log, {{"_id", id}, {"first_name", "Ada"}});
//   ...
//   EXPECT_EQ(log.userGetPut.asked()[1].table()["url"], url);
//
// A whole service that behaves like the real one is service/SimulatedService.h.

#include "docstore/overlay/ZuDocStore.h"
#include "sync/HxZuSyncCycle.h"

namespace talvo::HxZuSyncTestUtils {

/// What a fake answers, by what it is asked for, and what it was asked. All copies are one, on
/// whatever threads.
class Canned {
 public:
  /// From now on. Without an answer it is an error.
  void answer(std::string_view to, const Outcome& answer) const;
  /// The records of all that it was asked, in their order.
  Table asked() const;
  void clear() const;

  /// For the fake. Gives a cancel when there is no answer.
  Outcome take(std::string_view to, const Table& record) const;

 private:
  struct Shared;
  std::shared_ptr<Shared> shared_ = makeShared();
  static std::shared_ptr<Shared> makeShared();
};

struct Log {
  /// The user's requests, by their addresses: `requestMethod`, `url`, `body`, and the options as
  /// `args`.
  Canned userGetPut;
  /// Uploads, by the document's type with its id behind it: `catalogUrl`, `docId`, `docType` and
  /// `uploadStatus`.
  Canned zuCentralUploads;
};

/// Signs in somebody with this profile. From now on no user of this process asks the service.
Ref<ZuUser> makeFakeZuUser(const Log& log, const Table& info);

/// For the cycles of a sync.
HxZuSyncCycle::Uploader makeFakeZuCentralUploadTask(const Log& log);

/// A store in memory, with edits that have still to be sent: each has `docType`, `docId` and
/// `overlay`.
Ref<ZuDocStore> makeFakeDocStore(const Table& edits = {});

}  // namespace talvo::HxZuSyncTestUtils
