#pragma once

// Fakes for tests of what an app does with catalogs: a user and an uploader that don't contact a
// service. They return the answers that the test has set, and record all requests.
//
//   HxZuSyncTestUtils::LogRecord log;
//   log.userGetPutResponse.set(url, Outcome::data("{}", Table{{"status_code", "200"}}));
//   Ref<ZuUser> ada = HxZuSyncTestUtils::makeFakeZuUser(log, {{"_id", id}, {"first_name", "Ada"}});
//   ...
//   EXPECT_EQ(log.userGetPutRequests.all()[1].table()["url"], url);
//
// For a complete simulated service, see service/SimulatedService.h.

#include "core/Mutex.h"
#include "core/PlainValues.h"
#include "docstore/overlay/ZuDocStore.h"
#include "sync/HxZuSyncCycle.h"

namespace talvo::HxZuSyncTestUtils {

/// The requests that a fake has received, each as a record. All copies of this object share the
/// same records. It can be used from any thread.
class RecordedRequests {
 public:
  void add(const Table& record) const;
  Table all() const;

 private:
  struct Shared {
    Mutex mutex;
    std::vector<PlainValues> records GUARDED_BY(mutex);
  };
  const std::shared_ptr<Shared> shared_ = std::make_shared<Shared>();
};

/// The answers that a fake gives, by request. All copies of this object share the same answers. It
/// can be used from any thread.
class PresetAnswers {
 public:
  void set(std::string_view request, const Outcome& answer) const;
  /// Returns the answer to a request, or a cancel if there is none.
  Outcome find(std::string_view request) const;

 private:
  struct Shared {
    Mutex mutex;
    /// The values are named by the answers' statuses.
    std::map<std::string, PlainValues, std::less<>> answers GUARDED_BY(mutex);
  };
  const std::shared_ptr<Shared> shared_ = std::make_shared<Shared>();
};

struct LogRecord {
  /// The user's requests. Each has `requestMethod`, `url`, `body`, and the options as `args`.
  RecordedRequests userGetPutRequests;
  /// The responses by URL. A request for any other URL fails.
  PresetAnswers userGetPutResponse;
  /// The uploads. Each has `catalogUrl`, `docId`, `docType` and `uploadStatus`.
  RecordedRequests zuCentralUploads;
  /// The results by document. The key is the document's type followed by its id. The upload of any
  /// other document raises an Error.
  PresetAnswers zuCentralUploadResults;
};

/// Signs in a user with this profile. From now on, no user of this process contacts the service.
Ref<ZuUser> makeFakeZuUser(const LogRecord& log, const Table& info);

/// Returns an uploader for HxZuSyncCycle::Context.
HxZuSyncCycle::Uploader makeFakeZuCentralUploadTask(const LogRecord& log);

/// Creates a store in memory, with edits that wait to be uploaded. Each edit has `docType`, `docId`
/// and `overlay`.
Ref<ZuDocStore> makeFakeDocStore(const Table& edits = {});

}  // namespace talvo::HxZuSyncTestUtils
