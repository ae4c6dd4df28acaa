/*
 * Merges several sources into one live MD5 for each rendition of a photo, and shares it among
 * those who ask. What storedB finds, in the document or else in the index, wins over the variable
 * that md5B registers in downloaded_. That variable starts with the hint, and setDownloaded
 * replaces its value. While a behaviour for a key exists, further md5B calls share it, and their
 * own hints have no effect.
 */
#include "media/RenditionMd5s.h"

#include "catalog/HxZuRenditionServerUtils.h"
#include "reactive/LkReactiveTimer.h"

namespace talvo {

namespace {

using Md5 = RenditionMd5s::Md5;

constexpr double kHintIsGoodFor = 0.5;  // seconds
// The order has to match the columns of the query in indexedB, since storedB uses the position as
// the column number: "preview" is 2.
constexpr const char* kIndexed[] = {"thumbnail", "thumbnail2x", "preview", "master"};

std::string keyOf(const AssetPicture& rendition, const std::string& photoId) {
  return std::string(rendition.name) + ":" + photoId;
}

}  // namespace

Behavior<Md5> RenditionMd5s::md5B(const AssetPicture& rendition, const std::string& photoId,
                                  const std::string& hint) {
  const std::string key = keyOf(rendition, photoId);
  return md5s_.get(key, [&] {
    const VariableBehavior downloaded =
        LkReactive::variableB({hint.empty() ? Value() : Value(hint)});
    downloaded_.set(key, downloaded.get());
    auto stored = hint.empty()
                      ? storedB(rendition, photoId)
                      : LkReactiveTimer::falseThenTrueB(kHintIsGoodFor)
                            ->mapSwitchB([self = Ref(this), &rendition, photoId](bool isTime) {
                              // The catalog may have closed during the wait. Then storedB isn't
                              // started, and the hint or the latest download remains the result.
                              return isTime && !self->catalog_->hasBeenOrWillBeClosed()
                                         ? self->storedB(rendition, photoId)
                                         : Behavior<Md5>(LkReactive::constantB());
                            });
    return Behavior<Md5>(
        LkReactive::callB([](Md5 stored, Md5 downloaded) { return stored ? stored : downloaded; },
                          {Value(stored), Value(downloaded)}));
  });
}

void RenditionMd5s::setDownloaded(const AssetPicture& rendition, const std::string& photoId,
                                  const std::string& md5) {
  // If nobody watches this rendition, there is no variable to set, and a later md5B finds the MD5
  // in the document.
  if (auto shown = downloaded_.find(keyOf(rendition, photoId))) shown->set({md5});
}

Behavior<Md5> RenditionMd5s::storedB(const AssetPicture& rendition, const std::string& photoId) {
  const size_t column = std::ranges::find(kIndexed, std::string_view(rendition.name)) - kIndexed;
  const Behavior<Md5> stored(LkReactive::callB(
      [&rendition, column](Value photo, Value rows) {
        const Table document = photo.tableOrEmpty();
        if (auto md5 = rendition.fields.md5.in(document)) return Value(*md5);
        return Parameter<Rows>::fits(rows) ? Parameter<Rows>::read(rows)[0].value(column) : Value();
      },
      {Value(catalog_->docStore().docValueB(Document::kAsset, photoId)),
       Value(indexedB(photoId))}));
  return stored->mapB([self = Ref(this), &rendition, photoId](Md5 md5) {
    if (!md5) return md5;
    // Only MD5s from the document or the index get here, so this isn't done for a hint or for a
    // download that isn't recorded yet.
    HxZuRenditionServerUtils::touchRendition(*self->catalog_, photoId, rendition.name);
    if (&rendition == &AssetPicture::kPreview) self->timings_->recordPreviewMd5(photoId, *md5);
    return md5;
  });
}

Behavior<Rows> RenditionMd5s::indexedB(const std::string& photoId) {
  return indexed_.get(photoId, [&] {
    return catalog_->indexStore()
        .queryB("SELECT thumbnail, thumbnail2x, preview, master FROM coreMD5 WHERE docId == ?",
                {photoId}, {.cacheKey = "md5:" + photoId})
        ->mapB([self = Ref(this), photoId](const Rows& rows) {
          // One query serves all four renditions of the photo, so its result counts as a stage of
          // each.
          for (const char* rendition : kIndexed)
            self->timings_->recordStage(photoId, rendition,
                                        RenditionTimings::Stage::md5QueryResult);
          return rows;
        });
  });
}

}  // namespace talvo
