#pragma once

// Downloads all originals of a catalog, for users who want to keep all of them on this device.
// Downloads one at a time, the oldest photo first, and last the originals that the service didn't
// have at an earlier attempt. After a failure, a photo is retried when all others have been tried.
// The agent pauses while the index is busy. It lives on the sync worker.

#include "catalog/ZuCatalogService.h"
#include "core/HxTimer.h"

namespace talvo {

class ZuOriginalsAgent final : public Closeable {
 public:
  ZuOriginalsAgent(std::string_view catalogId, std::string_view userId);

  /// Makes sure that the photo's base original and latest original are in the documents folder.
  /// Downloads them if necessary. Fails if this isn't possible, or if the disk is too full.
  Promise<Value> downloadOriginalP(std::string_view photoId) const;

  std::string_view className() const noexcept override { return "ZuOriginalsAgent"; }

 protected:
  void onClose() override;

 private:
  Behavior<Value> nextPhotoB() const;
  void start(const Value& photoId);
  void finish(const std::string& photoId, const Outcome& outcome);
  void recordError(const std::string& photoId, const std::string& message);

  const Ref<Catalog> catalog_;
  const Variable<Table> failed_{Table()};  // ids of photos to retry after all others
  const Behavior<Value> nextPhoto_;        // its id; false if there is none
  HxTimer::Alarm startDelay_;
  HxTimer::Alarm retry_;
  ActionSlot fetching_;
  std::deque<Table> recentErrors_;
};

/// Handles the messages that start and stop the agents; see transfers/WompaMessages.h.
namespace ZuOriginalsAgentManager {
void installMessageHandlers();
}

}  // namespace talvo
