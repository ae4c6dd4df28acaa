#pragma once

// Provides a library at the cloud service for a self-test, with a new account that owns it:
//
//   local session = HxZuCatalogTestSession.make()
//   local library = ZuCatalogService.make(wait(session:catalogP()))
//   ...
//   library:close()
//   wait(session:releaseTestUserP())     -- deletes the account, with all that it has
//
// The account is signed in on this device until it is deleted. What a function creates is created
// only once, however often the function is called.

#include "docstore/slots/HxDocStore.h"
#include "docstore/slots/HxSyncAgent.h"
#include "sync/slots/HxZuSyncPeer.h"

namespace talvo {

class HxZuCatalogTestSession final : public Closeable {
 public:
  HxZuCatalogTestSession();

  /// Sets the beginning of the account's name.
  void setTestName(std::string_view name) { testName_ = name; }
  /// Creates an account for the test, and resolves with the account's id.
  Promise<std::string> zuUserIdP();
  /// Creates an empty library for the test, and resolves with the library's id.
  Promise<std::string> catalogP();
  /// Deletes the account with all that it has, and closes this session. Fails if the account can't
  /// be deleted.
  Running<void> releaseTestUserP();

  // For tests of sync with the slot store (sync/slots/HxZuSyncPeer.h).

  /// The store that is synced. It is in memory only.
  const Ref<HxDocStore>& docStore() const noexcept { return store_; }
  /// Writes three photos to the store, and resolves with the library's id.
  Promise<std::string> catalogWithThreePhotosP();
  /// The ids of the three photos. The keys are their capture dates.
  const Table& fakePhotoIdsByCaptureDate() const noexcept { return photoIds_; }
  /// Starts to sync the store with the library, and resolves with the agent that does it. Only the
  /// options of the first call are used.
  Promise<Ref<HxSyncAgent>> zuSyncAgentP(HxZuSyncPeer::Options options);
  /// Like `zuSyncAgentP`, but resolves after the photos have been sent, and the service's records
  /// of them have been received.
  Promise<Ref<HxSyncAgent>> zuSyncAgentWithMetadataSyncCompletedP(HxZuSyncPeer::Options options);

  std::string_view className() const noexcept override { return "HxZuCatalogTestSession"; }

 protected:
  void onClose() override;

 private:
  // What the functions above do when they are called first.
  Promise<std::string> signUpP();
  Promise<std::string> makeCatalogP();
  Promise<std::string> writePhotosP();
  Promise<Ref<HxSyncAgent>> makeAgentP(HxZuSyncPeer::Options options);
  Promise<Ref<HxSyncAgent>> exchangeP(HxZuSyncPeer::Options options);

  const Traceback madeAt_;
  const Ref<HxDocStore> store_;
  std::string testName_ = "HxZuCatalogTestSession";
  Table photoIds_;
  Ref<ZuUser> user_;  // until it has been released
  struct Steps {
    Promise<std::string> userId, catalog, catalogWithPhotos;
    Promise<Ref<HxSyncAgent>> agent, agentAfterExchange;
  };
  Steps steps_;
};

}  // namespace talvo
