#pragma once

// For tests of what an app does with catalogs: an account and uploads that ask nobody, but answer
// what they are told to, and note what they were asked.
//
//   HxZuSyncTestUtils::LogRecord log;
//   log.userGetPutResponse.set(url, Outcome::data("{}", Table{{"status_code", "200"}}));
//   Ref<ZuUser> ada = HxZuSyncTestUtils::makeFakeZuUser(log, {{"_id", id}, {"first_name", "Ada"}});
//   ...
//   EXPECT_EQ(log.userGetPutRequests.all()[1].table()["url"], url);
//
// A whole service that behaves like the real one is service/SimulatedService.h.

#include <mutex>

#include "core/PlainValues.h"
#include "docstore/overlay/ZuDocStore.h"
#include "sync/HxZuSyncCycle.h"

namespace talvo::HxZuSyncTestUtils {

/// What a fake was asked, in its order: a record for each. All copies are one, on any thread.
class Noted {
 public:
  void add(const Table& record) const;
  Table all() const;

 private:
  struct Shared {
    std::mutex mutex;
    std::vector<PlainValues> records;
  };
  const std::shared_ptr<Shared> shared_ = std::make_shared<Shared>();
};

/// What a fake answers from now on, by what it is asked for. All copies are one, too.
class Canned {
 public:
  void set(std::string_view asked, const Outcome& answer) const;
  /// A cancel where there is no answer.
  Outcome find(std::string_view asked) const;

 private:
  struct Shared {
    std::mutex mutex;
    std::map<std::string, PlainValues, std::less<>> answers;  // named by their status
  };
  const std::shared_ptr<Shared> shared_ = std::make_shared<Shared>();
};

struct LogRecord {
  /// Each has `requestMethod`, `url`, `body`, and the options as `args`.
  Noted userGetPutRequests;
  /// By the address. Without one the request fails.
  Canned userGetPutResponse;
  /// Each has `catalogUrl`, `docId`, `docType` and `uploadStatus`.
  Noted zuCentralUploads;
  /// By the document's type with its id behind it. Without one the upload raises an Error.
  Canned zuCentralUploadResults;
};

/// Signs in somebody with this profile. From now on no user of this process asks the service.
Ref<ZuUser> makeFakeZuUser(const LogRecord& log, const Table& info);

/// For the cycles of a sync.
HxZuSyncCycle::Uploader makeFakeZuCentralUploadTask(const LogRecord& log);

/// A store in memory, with edits that have still to be sent: each has `docType`, `docId` and
/// `overlay`.
Ref<ZuDocStore> makeFakeDocStore(const Table& edits = {});

}  // namespace talvo::HxZuSyncTestUtils
