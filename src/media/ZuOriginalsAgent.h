#pragma once

// Brings the originals of a catalog to this device, for users who want to keep all of them here:
// one after the other, the oldest photo first, and last those that the service didn't have when it
// was asked. One that can't be fetched waits until the others have had their turn. The agent rests
// while the index has much to do. Lives on the sync worker.

#include "catalog/ZuCatalogService.h"
#include "core/HxTimer.h"

namespace talvo {

class ZuOriginalsAgent final : public Closeable {
 public:
  ZuOriginalsAgent(std::string_view catalogId, std::string_view userId);

  /// Brings one photo's originals, the first and the latest, to where they stay.
  Promise<Value> downloadOriginalP(std::string_view photoId) const;

  std::string_view className() const noexcept override { return "ZuOriginalsAgent"; }

 protected:
  void onClose() override;

 private:
  Behavior<Value> nextPhotoB() const;
  void start(const Value& photoId);
  void finish(const std::string& photoId, const Outcome& outcome);
  void noteError(const std::string& photoId, const std::string& message);

  const Ref<Catalog> catalog_;
  const Variable<Table> failed_{Table()};  // ids of photos, since all others had their turn
  const Behavior<Value> nextPhoto_;        // its id; false when there is none
  HxTimer::Alarm beginning_;
  HxTimer::Alarm retry_;
  ActionSlot fetching_;
  std::deque<Table> recentErrors_;
};

/// The messages by which others start and stop the agents; see transfers/WompaMessages.h.
namespace ZuOriginalsAgentManager {
void installMessageHandlers();
}

}  // namespace talvo
