/*
 * Builds the behaviours through which screens receive pictures, from the lookup of a key to the
 * decoded image. A request goes through cascadeB, or straight to singleB if one rendition is
 * enough, and loadedB then finds the key and has the picture decoded. If the data for a key is
 * missing, the download side is asked to replace it. Requests without a gate share their
 * behaviours through `shown_`, while one with a gate stays separate until it opens or joins what
 * is already shared.
 */
#include "media/HxZuRenditionServer.h"

#include "catalog/ZuEpoch.h"
#include "platform/HxPlatformInfo.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"
#include "util/LkDate.h"
#include "util/LkSystemNotifications.h"

namespace talvo {

namespace {

using LkReactive::constantB;
using Picture = HxZuRenditionServer::Picture;
using Stage = RenditionTimings::Stage;

using Gate = std::optional<Behavior<bool>>;
// Without `a`, the result is just `b`. Otherwise both have to be true, so a value that is still
// absent keeps the gate shut.
Gate both(const Gate& a, const Behavior<bool>& b) {
  if (!a) return b;
  return LkReactive::dataCallB([](Value a, Value b) { return a == true && b == true; }, *a, b);
}

/// Becomes true when a picture or an error has arrived.
Behavior<bool> hasEndedB(const Picture& picture) {
  return Behavior<bool>(
      LkReactive::callB([](Value found) { return !found.isAbsent(); }, {Value(picture)}));
}

}  // namespace

/// Renditions that stand in for a better one until that is loaded.
struct HxZuRenditionServer::Cascade {
  const char* name;
  std::array<const PictureKind*, 3> bestFirst;  // null after the last
  /// Whether each rendition is loaded only after the next worse one.
  bool isSequential;
};

using Server = HxZuRenditionServer;
using Kind = PictureKind;
constinit const Server::Cascade Server::kThumbnails{
    "thumbnails", {&Kind::kThumbnail2x, &Kind::kThumbnail}, true};
constinit const Server::Cascade Server::kSmallPreviews{
    "smallPreviews", {&Kind::kSmallPreview, &Kind::kThumbnail2x, &Kind::kThumbnail}, true};
// The preview doesn't wait for the thumbnails here. They are loaded beside it and fill in until it
// arrives.
constinit const Server::Cascade Server::kPreviews{
    "previews", {&Kind::kPreview, &Kind::kThumbnail2x, &Kind::kThumbnail}, false};

HxZuRenditionServer& HxZuRenditionServer::of(Catalog& catalog) {
  struct State {
    explicit State(Catalog& catalog) : server(make<HxZuRenditionServer>(catalog)) {}
    // The State belongs to the catalog, so the server closes when the catalog drops it.
    ~State() { server->close(); }
    const Ref<HxZuRenditionServer> server;
  };
  return *catalog.state<State>().server;
}

// Members are initialised in the order of their declaration, so `timings_` and `md5s_` have to be
// declared before `files_`, which uses both.
HxZuRenditionServer::HxZuRenditionServer(Catalog& catalog)
    : catalog_(&catalog),
      md5s_(make<RenditionMd5s>(catalog, timings_)),
      files_(make<RenditionFiles>(catalog, md5s_, timings_)),
      decoded_(make<DecodedPictures>(catalog.docStore().dataCache())) {
  (void)ZuEpoch::currentEpoch(catalog);  // the first call takes a moment
  for (const char* name : {"didEnterBackground", "didReceiveMemoryWarning"}) {
    const Event notice = LkSystemNotifications::notificationStreamE(name);
    notice->onDataE([this] {
      decoded_->flush();
      // Later requests build new behaviours instead of joining the ones from before.
      shown_ = {};
    });
    // The callback holds a bare `this`, so the stream has to close together with the server.
    keepAndClose(Ref<Closeable>(notice.get()));
  }
  HxDiagnosticLog::addLogProvider(this, [this] {
    return LogSection{
        .name = "Rendition Server",
        .id = "HxZuRenditionServer" + catalog_->getCatalogId(),
        .weight = 3000,
        .body = Table{{"catalogId", catalog_->getCatalogId()},
                      {"cacheEpochB", ZuEpoch::cacheEpochB(*catalog_)},
                      {"cacheSize", catalog_->indexStore()
                                        .queryP("SELECT sum( size ) FROM cacheReferences")
                                        ->mapDataP([](Rows rows) { return rows[0].value(0); })},
                      {"recentPreviews", timings_->recentPreviews()},
                      {"velocity", timings_->visualize()}}};
  });
}

// Requests from the screens.

Picture HxZuRenditionServer::thumbnailB(std::string_view photoId, const ThumbnailOptions& options) {
  if (photoId.empty()) return Picture(constantB());
  const std::string id(photoId);
  timings_->begin(id);
  timings_->recordStage(id, AssetPicture::kThumbnail.name, Stage::start);
  const Gate gate = options.md5Hint.empty() ? options.readiness : std::nullopt;
  if (options.want2x)
    return cascadeB(kThumbnails, id, options.md5Hint, gate, options.scrollingReadiness);
  return deliveredB(id, singleB(Kind::kThumbnail, id, options.md5Hint, gate));
}

Picture HxZuRenditionServer::previewB(std::string_view photoId, const PreviewOptions& options) {
  if (photoId.empty()) return Picture(constantB());
  const std::string id(photoId);
  const Cascade& cascade = options.size == PreviewSize::small ? kSmallPreviews : kPreviews;
  // The first entry of a cascade is the rendition that was asked for; the others only stand in for
  // it.
  if (options.isSingle)
    return deliveredB(id, singleB(*cascade.bestFirst[0], id, "", options.readiness));
  return cascadeB(cascade, id, "", options.readiness, {});
}

// Passes the values on unchanged. It wraps the shared behaviour from outside, so the delivery is
// recorded for each request and not once for all. Without a picture there is no rendition name,
// and nothing is recorded.
Picture HxZuRenditionServer::deliveredB(const std::string& photoId, const Picture& picture) {
  return Picture(picture->mapB([server = Ref(this), photoId](Value image, Value rendition) {
    if (rendition.isText())
      server->timings_->recordStage(photoId, rendition.toText(), Stage::deliver);
    return Values{image, rendition};
  }));
}

// Loading a picture.

Picture HxZuRenditionServer::cascadeB(const Cascade& cascade, const std::string& photoId,
                                      const std::string& md5Hint, Gate gate,
                                      const Gate& scrollingGate) {
  // Goes from the worst rendition to the best and narrows `gate` on the way. For kThumbnails,
  // index 2 is null and skipped, index 1 is the plain thumbnail with the caller's gate, and index
  // 0, the double resolution, also waits until the thumbnail has ended and `scrollingGate` is
  // true.
  auto combine = [&] {
    Values worstFirst;
    std::vector<const char*> names;
    for (size_t i = cascade.bestFirst.size(); i-- > 0;) {
      const Kind* kind = cascade.bestFirst[i];
      if (!kind || (kind == &Kind::kThumbnail && HxPlatformInfo::current().isAndroid)) continue;
      // The hint is the key of the plain thumbnail. Used for another rendition, it would show the
      // wrong picture.
      const Picture single =
          singleB(*kind, photoId, kind == &Kind::kThumbnail ? md5Hint : std::string(), gate);
      // Must come after `single` is built: with the narrowed gate, a rendition would wait for its
      // own end.
      if (cascade.isSequential && i > 0) gate = both(gate, hasEndedB(single));
      if (worstFirst.empty() && scrollingGate) gate = both(gate, *scrollingGate);
      // If a worse rendition fails, its last picture is still shown.
      worstFirst.push(i > 0 ? single->skipErrorsB() : single);
      names.push_back(kind->name);
    }
    return Picture(LkReactive::callB(
        [names](Args pictures) {
          // `names` and `pictures` have the same order, worst first, so the search from the end
          // finds the best one that is there.
          for (size_t i = names.size(); i-- > 0;)
            if (pictures[i].as<LkImage>()) return Values{pictures[i], names[i]};
          return Values{};
        },
        worstFirst));
  };
  // A picture that waits for the gate of its own screen isn't shared with other screens.
  const std::string key = std::string(cascade.name) + ":" + photoId;
  // A gated request still joins a shared cascade that exists already, since its pictures are being
  // loaded anyway.
  return deliveredB(photoId, gate && !shown_.has(key) ? combine() : shown_.get(key, combine));
}

Picture HxZuRenditionServer::singleB(const Kind& kind, const std::string& photoId,
                                     const std::string& md5Hint, const Gate& gate) {
  // A picture stays until a new one is there.
  auto isThere = [](Value picture) { return !picture.isAbsent(); };
  const std::string key = std::string(kind.name) + ":" + photoId;
  if (gate && !shown_.has(key)) {
    // Nothing is looked up while the gate is shut. When it opens, singleB runs again without a
    // gate and so ends at the shared picture. If the gate shuts later, the filter drops the empty
    // value and the picture stays.
    return (*gate)
        ->mapSwitchB([server = Ref(this), &kind, photoId, md5Hint](Value isReady) {
          return isReady == true ? server->singleB(kind, photoId, md5Hint) : Picture(constantB());
        })
        ->filterB(isThere);
  }
  // `md5Hint` counts only for the request that creates the shared picture; later ones get what is
  // there.
  return shown_.get(key, [&] {
    // The callback holds `downloader`, so the download goes on as long as somebody uses the
    // picture.
    return loadedB(kind, photoId, md5Hint)
        ->filterB([isThere, downloader = files_->downloaderB(photoId, kind.rendition)](
                      Value picture) { return isThere(picture); });
  });
}

Picture HxZuRenditionServer::loadedB(const Kind& kind, const std::string& photoId,
                                     const std::string& md5Hint) {
  const Table preview =
      kind.isPreview ? timings_->beginPreview(photoId, kind.name, md5Hint) : Table();
  // When the key changes, mapSwitchB leaves the old picture's behaviour for that of the new key.
  return md5s_->md5B(kind.rendition, photoId, md5Hint)
      ->mapSwitchB([server = Ref(this), &kind, photoId, preview](std::optional<std::string> md5) {
        Table record = preview;
        record.set("md5_resolved", md5);
        record.set("time_md5_resolved", LkDate::timeInIso8601Format());
        server->timings_->recordStage(photoId, kind.name, Stage::md5);
        // Without a key there is nothing to decode. The result stays empty until md5B delivers
        // one.
        if (!md5 || md5->empty()) return Picture(constantB());
        return Picture(
            server->decoded_->pictureB(kind, *md5)
                ->mapB([server, &kind, photoId, md5, record](Value picture, Value state) {
                  // There are three cases: a picture, a key whose data isn't in the cache, and
                  // neither, while the result is still open. The last one is not recorded as a
                  // cache read.
                  const bool isMissing = state == "cache miss";
                  if (isMissing || !picture.isAbsent()) {
                    Table found = record;
                    found.set("imageFoundInLocalCache", !isMissing);
                    found.set("time_cacheRead", LkDate::timeInIso8601Format());
                  }
                  if (isMissing) server->files_->replaceMissingP(photoId, &kind.rendition, *md5);
                  return picture.isAbsent() ? Values{} : Values{picture, kind.name};
                }));
      });
}

}  // namespace talvo
