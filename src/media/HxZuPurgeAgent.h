#pragma once

// Keeps a catalog's files from filling the disk. Every 40 seconds, a session
//
//   - deletes the least recently used previews and originals, if less disk space is free than
//     HxZuPurgeSettings::purgeThreshold. It only deletes files that the service has, too, and asks
//     the service for each original before it deletes that. It deletes no originals if the user
//     wants to keep all of them on this device;
//   - deletes entries of the data cache that no photo refers to;
//   - moves originals that the service has to the caches folder, where they may be purged, unless
//     the user wants to keep all of them;
//   - removes files that a killed import has left behind (StrayOriginals.h), once after each start.
//
// An original that is locked (HxZuFileLock.h) is neither deleted nor moved. The agent lives on the
// sync worker.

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

  /// Starts the next session after this number of seconds. Does nothing if a session is already
  /// scheduled or running.
  void schedulePurgeSession(double delay = kPause);

  // Purging everything means to delete all previews and originals that the service has, however
  // much disk space is free.

  void setPurgeAllEnabled();
  void setPurgeAllDisabled();
  /// Resolves when everything is purged, or after `setPurgeAllDisabled`. Fails if some files can't
  /// be deleted, if a session fails, or if the agent closes.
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
  /// Deletes one rendition or original. `key` is its key in the data cache, or the original's path.
  /// Resolves with false if the file has to stay, for example because somebody is reading it.
  Promise<bool> purgeP(std::string photoId, std::string renditionName, std::string key);
  /// Asks the service which originals among the victims it has, and stores their paths in
  /// `confirmed_`.
  Promise<void> confirmP(Rows victims);
  Promise<void> confirmOriginalP(Table original);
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

  Ref<LkPromiseResolver> purgingAll_;  // set while everything is purged
  Promise<void> purgeFinished_;
  int purged_ = 0;                   // in this session
  std::set<std::string> confirmed_;  // paths of originals that the service has
  // Ids of photos whose files couldn't be deleted or moved. They are tried again after all others.
  Table stuck_;
  Table unmovable_;

  // Where the next session continues to compare the data cache with the documents.
  std::optional<std::string> comparedUpTo_;
  std::map<std::string, double> unreferencedSince_;
  std::set<std::string> knownMissing_;

  std::optional<Table> strays_;  // paths that the first session has found
  double straysFound_ = 0;
};

}  // namespace talvo
