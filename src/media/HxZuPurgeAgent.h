#pragma once

// Keeps a catalog's files from filling the disk. Every 40 seconds a session
//
//   - deletes the previews and originals that were used least lately, when the disk has less room
//     than HxZuPurgeSettings::purgeThreshold. The service has all that is deleted;
//   - removes what the data cache has and no photo refers to;
//   - moves originals that the service has to where they may be purged, unless the user wants all
//     of them here;
//   - removes what a killed import has left (StrayOriginals.h), once after each start.
//
// An original that somebody has locked (HxZuFileLock.h) stays where it is. Lives on the sync
// worker.

#include <map>
#include <set>

#include "core/HxTimer.h"
#include "docstore/overlay/ZuDocStore.h"
#include "indexstore/HxIndexStore.h"
#include "media/OriginalFiles.h"

namespace talvo {

class HxZuPurgeAgent final : public Closeable {
 public:
  explicit HxZuPurgeAgent(std::string_view catalogId);

  /// The next session begins after so many seconds, unless one is planned or runs already.
  void schedulePurgeSession(double delay = kPause);

  // To delete all that may be deleted, however much room there is.

  void setPurgeAllEnabled();
  void setPurgeAllDisabled();
  /// When all is deleted, or nobody wants that any more. Fails when a session does, and when the
  /// agent closes.
  Promise<void> purgeFinishedP() const;

  std::string_view className() const noexcept override { return "HxZuPurgeAgent"; }

 protected:
  void onClose() override;

 private:
  static constexpr double kPause = 40;  // seconds
  void endSession(const Outcome& outcome);
  void endPurgeAll(const Outcome& outcome);

  Promise<void> sessionP();
  Promise<void> purgeForSpaceP();
  Promise<void> purgeVictimsInListP(Rows victims, double spaceNeeded);
  /// False when the file stays, such as while somebody reads it.
  Promise<bool> purgeP(std::string photoId, std::string renditionName, std::string key);
  Promise<void> compareCacheP();
  void compare(const Table& keys, const Rows& references);
  Promise<void> moveToCachesP();
  Promise<void> moveToCachesP(std::string photoId, const OriginalKind* kind);
  Promise<void> removeStraysP();

  const std::string catalogId_;
  const Ref<ZuDocStore> documents_;
  const Ref<HxIndexStore> index_;
  const Ref<LkDataCache> cache_;

  HxTimer::Alarm nextSession_;
  bool isScheduled_ = false;  // or running
  ActionSlot session_;

  Ref<LkPromiseResolver> purgingAll_;  // while all is purged
  Promise<void> purgeFinished_;
  int purged_ = 0;  // in this session
  // Photos with files that couldn't be deleted, or moved, until all others had their turn.
  Table stuck_;
  Table unmovable_;

  // The comparison of the data cache with the documents, which takes several sessions.
  std::optional<std::string> comparedUpTo_;
  std::map<std::string, double> unreferencedSince_;
  std::set<std::string> knownMissing_;

  std::optional<Table> strays_;  // that the first session has found
  double straysFound_ = 0;
};

}  // namespace talvo
