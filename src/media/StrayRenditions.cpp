/*
 * Compares the data cache with the index in slices: removeP takes one batch of keys, reads the
 * references in the same key range, and sorts out entries without a reference and references
 * without an entry. The state between calls carries the work: comparedUpTo_ marks where the next
 * slice begins, and unreferencedSince_ holds when an entry was first seen without a photo, so a
 * deletion takes at least two visits to the same slice.
 */
#include "media/StrayRenditions.h"

#include "core/HxTimer.h"
#include "core/LkLogging.h"

namespace talvo {

namespace {

Log& log() { return LkLogging::log("HxZuPurgeAgent"); }

constexpr const char* kReferencesSql = R"(
  SELECT md5, docId FROM nonOriginalsCacheReferences
  WHERE md5 > ? AND md5 <= ?)";

}  // namespace

Promise<void> StrayRenditions::removeP() {
  const Table keys = co_await cache_->enumerateKeysP(comparedUpTo_);
  // After the last key, compare the remaining photos. The next call begins again.
  const Value from = comparedUpTo_.value_or("");
  // Without keys the slice runs to "~", which sorts after digits and letters, so references beyond
  // the last entry are checked too.
  const Value upTo = keys.empty() ? Value("~") : keys[keys.length()];
  if (!keys.empty()) {
    log().info("hadKeys == true; comparing from %s to %s", from, upTo);
  } else if (comparedUpTo_) {
    log().info("hadKeys == false; finishing range from %s", from);
  } else {
    log().info("looks like cache was completely empty");
  }
  const Rows references = co_await index_->queryP(kReferencesSql, {from, upTo});
  std::set<std::string> stored;
  for (const Value& key : keys.items()) stored.insert(key.toText());
  std::set<std::string> unreferenced = stored;
  for (Row reference : references) {
    const std::string md5(reference.text(0));
    unreferenced.erase(md5);
    if (!stored.contains(md5) && !knownMissing_.contains(md5))
      reportIfMissing(md5, std::string(reference.text(1)));
  }
  // Entries that a photo refers to again, and those that are gone, no longer count as unreferenced.
  std::erase_if(unreferencedSince_, [&](const auto& known) {
    const std::string& key = known.first;
    // Times of keys outside this slice stay, since this call has learned nothing about them.
    return key > from.text() && key <= upTo.text() && !unreferenced.contains(key);
  });
  removeOld(unreferenced);
  comparedUpTo_ = keys.empty() ? std::nullopt : std::optional(upTo.toText());
}

void StrayRenditions::removeOld(const std::set<std::string>& unreferenced) {
  constexpr double kGracePeriod = 40;  // seconds
  for (const std::string& key : unreferenced) {
    // try_emplace keeps the time of an earlier visit. An entry flagged at 100 stays at 139 and is
    // deleted by a visit at 140 or later.
    const auto [since, isNew] = unreferencedSince_.try_emplace(key, HxTimer::now());
    if (isNew) log().debug("flagging cache entry %s for deletion", key);
    if (HxTimer::now() - since->second < kGracePeriod) continue;
    unreferencedSince_.erase(since);
    cache_->removeP(key);
  }
}

void StrayRenditions::reportIfMissing(const std::string& md5, const std::string& photoId) {
  // An entry stored after the keys were listed is found here, and isn't remembered as missing.
  cache_->getP(md5)
      ->whenResolvedDo([this, md5, photoId](const Outcome& entry) {
        if (entry.isData() && entry[0].isTrue()) {
          log().info("checked cache entry %s for photo %s and it was OK", md5, photoId);
        } else {
          log().warn("checked cache entry %s for photo %s and it was missing with status = %s", md5,
                     photoId, entry.status());
          knownMissing_.insert(md5);
        }
      })
      ->attachTo(this);
}

}  // namespace talvo
