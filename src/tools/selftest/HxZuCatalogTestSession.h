#pragma once

// A library for a self-test, at the cloud service. It belongs to an account that is made for it:
//
//   local session = HxZuCatalogTestSession.make()
//   local library = ZuCatalogService.make(wait(session:catalogP()))
//   ...
//   library:close()
//   wait(session:releaseTestUserP())     -- deletes the account, with all that it has
//
// The account is signed in on this device meanwhile. Each step is done once, however many ask.

#include "docstore/slots/HxDocStore.h"
#include "docstore/slots/HxSyncAgent.h"
#include "sync/slots/HxZuSyncPeer.h"

namespace talvo {

class HxZuCatalogTestSession final : public Closeable {
 public:
  HxZuCatalogTestSession();

  /// The account's name begins with it.
  void setTestName(std::string_view name) { testName_ = name; }
  /// Makes the account, and gives its id.
  Promise<std::string> zuUserIdP();
  /// Gives the id of the library, which is empty.
  Promise<std::string> catalogP();
  Running<void> releaseTestUserP();

  // For tests of sync with the slot store (sync/slots/HxZuSyncPeer.h).

  /// A store in memory.
  const Ref<HxDocStore>& docStore() const noexcept { return store_; }
  /// Gives the library's id once there are three photos in the store.
  Promise<std::string> catalogWithThreePhotosP();
  /// The photos' ids.
  const Table& fakePhotoIdsByCaptureDate() const noexcept { return photoIds_; }
  /// Syncs the store with the library. The options of who asks first count.
  Promise<Ref<HxSyncAgent>> zuSyncAgentP(HxZuSyncPeer::Options options);
  /// The same once the photos have been sent, and what the service says of them has come back.
  Promise<Ref<HxSyncAgent>> zuSyncAgentWithMetadataSyncCompletedP(HxZuSyncPeer::Options options);

  std::string_view className() const noexcept override { return "HxZuCatalogTestSession"; }

 protected:
  void onClose() override;

 private:
  // What the functions above do the first time.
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
