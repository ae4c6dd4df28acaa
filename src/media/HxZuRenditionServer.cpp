#include "media/HxZuRenditionServer.h"

#include "catalog/HxZuRenditionServerUtils.h"
#include "catalog/ZuEpoch.h"
#include "images/LkJpegDecodeServiceEPInit.h"
#include "platform/HxPlatformInfo.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "reactive/LkReactiveTimer.h"
#include "runtime/cache/LkDataCache.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"
#include "util/LkDate.h"
#include "util/LkSystemNotifications.h"

namespace talvo {

namespace {

using LkReactive::constantB;
using Stage = RenditionTimings::Stage;

constexpr double kHintIsGoodFor = 0.5;         // seconds
constexpr size_t kMemory = size_t{512} << 20;  // of all pictures of a kind

// How many pictures stay in memory although no screen shows them.
size_t mostThumbnails(bool isMinimal) {
  if (HxPlatformInfo::current().isDesktop) return 4000;
  return isMinimal ? 20 : 100;
}
size_t mostPreviews() { return HxPlatformInfo::current().isDesktop ? 10 : 3; }

/// Returns the greatest length of a small preview's sides, in pixels.
double smallPreviewSize() {
  const auto& device = HxPlatformInfo::current();
  if (!device.isiPhone) return 720;
  return device.isHighDPIDevice ? 640 : 320;
}

/// Releases objects that caches keep although nobody uses them: those of the current generation and
/// the one before.
void releaseUnusedObjects() {
  for (int i = 0; i < 2; i++) Universe::current().endGeneration();
}

/// Returns the behaviour that is cached under the key. If there is none, makes one and caches it.
/// Each caller gets its own relay of the behaviour, and closes it when it's no longer needed.
template <class F>
AnyBehavior shared(WeakRegistry<std::string, BehaviorNode>& cache, const std::string& key, F make) {
  AnyBehavior found = LkReactive::fetchCachedBehavior(cache, key);
  if (!found) {
    found = make();
    cache.set(key, found.get());
  }
  return found->relayB(/*autoClose=*/true);
}

using Gate = std::optional<Behavior<bool>>;
Gate both(const Gate& a, const Behavior<bool>& b) {
  if (!a) return b;
  return LkReactive::dataCallB([](Value a, Value b) { return a == true && b == true; }, *a, b);
}

/// Becomes true when a picture or an error has arrived.
Behavior<bool> hasEndedB(const AnyBehavior& picture) {
  return Behavior<bool>(
      LkReactive::callB([](Value found) { return !found.isAbsent(); }, {Value(picture)}));
}

}  // namespace

/// A rendition, in a size in which the device shows it.
struct HxZuRenditionServer::Kind {
  const char* name;
  const AssetPicture& rendition;
  bool isPreview;
};
/// Renditions that stand in for a better one until that is loaded.
struct HxZuRenditionServer::Cascade {
  const char* name;
  std::array<const Kind*, 3> bestFirst;  // null after the last
  /// Whether each rendition is loaded only after the next worse one.
  bool isSequential;
};

using Server = HxZuRenditionServer;
constinit const Server::Kind Server::kThumbnailKind{"thumbnail", AssetPicture::kThumbnail, false};
constinit const Server::Kind Server::kThumbnail2xKind{"thumbnail2x", AssetPicture::kThumbnail2x,
                                                      false};
constinit const Server::Kind Server::kSmallPreviewKind{"smallPreview", AssetPicture::kPreview,
                                                       true};
constinit const Server::Kind Server::kPreviewKind{"preview", AssetPicture::kPreview, true};
constinit const Server::Cascade Server::kThumbnails{
    "thumbnails", {&kThumbnail2xKind, &kThumbnailKind}, true};
constinit const Server::Cascade Server::kSmallPreviews{
    "smallPreviews", {&kSmallPreviewKind, &kThumbnail2xKind, &kThumbnailKind}, true};
constinit const Server::Cascade Server::kPreviews{
    "previews", {&kPreviewKind, &kThumbnail2xKind, &kThumbnailKind}, false};

HxZuRenditionServer& HxZuRenditionServer::of(Catalog& catalog) {
  struct State {
    explicit State(Catalog& catalog) : server(make<HxZuRenditionServer>(catalog)) {}
    ~State() { server->close(); }
    const Ref<HxZuRenditionServer> server;
  };
  return *catalog.state<State>().server;
}

HxZuRenditionServer::HxZuRenditionServer(Catalog& catalog)
    : catalog_(&catalog),
      cache_(catalog.docStore().dataCache()),
      files_(make<RenditionFiles>(catalog, timings_)),
      thumbnails_(mostThumbnails(false), kMemory),
      previews_(mostPreviews(), kMemory) {
  (void)ZuEpoch::currentEpoch(catalog);  // the first call takes a moment
  for (const char* notice : {"didEnterBackground", "didReceiveMemoryWarning"}) {
    notices_.push_back(LkSystemNotifications::notificationStreamE(notice));
    notices_.back()->onDataE([this] { releasePictures(); });
    addCloseTarget(notices_.back().get());
  }
  HxDiagnosticLog::addLogProvider(this, [this] { return logSection(); });
}

// Requests from the screens.

HxZuRenditionServer::Picture HxZuRenditionServer::thumbnailB(std::string_view photoId,
                                                             const ThumbnailOptions& options) {
  if (photoId.empty()) return Picture(constantB());
  const std::string id(photoId);
  timings_->begin(id);
  timings_->recordStage(id, AssetPicture::kThumbnail.name, Stage::start);
  const Gate gate = options.md5Hint.empty() ? options.readiness : std::nullopt;
  if (options.want2x)
    return cascadeB(kThumbnails, id, options.md5Hint, gate, options.scrollingReadiness);
  return deliveredB(id, singleB(kThumbnailKind, id, options.md5Hint, gate));
}

HxZuRenditionServer::Picture HxZuRenditionServer::previewB(std::string_view photoId,
                                                           const PreviewOptions& options) {
  if (photoId.empty()) return Picture(constantB());
  const std::string id(photoId);
  const Cascade& cascade = options.size == PreviewSize::small ? kSmallPreviews : kPreviews;
  if (options.isSingle)
    return deliveredB(id, singleB(*cascade.bestFirst[0], id, "", options.readiness));
  return cascadeB(cascade, id, "", options.readiness, {});
}

HxZuRenditionServer::Picture HxZuRenditionServer::deliveredB(const std::string& photoId,
                                                             const AnyBehavior& picture) {
  return Picture(picture->mapB([server = Ref(this), photoId](Value image, Value rendition) {
    if (rendition.isText())
      for (const Kind* kind :
           {&kThumbnailKind, &kThumbnail2xKind, &kSmallPreviewKind, &kPreviewKind})
        if (rendition == kind->name)
          server->timings_->recordStage(photoId, kind->name, Stage::deliver);
    return Values{image, rendition};
  }));
}

// Loading a picture.

HxZuRenditionServer::Picture HxZuRenditionServer::cascadeB(const Cascade& cascade,
                                                           const std::string& photoId,
                                                           const std::string& md5Hint, Gate gate,
                                                           const Gate& scrollingGate) {
  auto combine = [&]() -> AnyBehavior {
    Values worstFirst;
    std::vector<const char*> names;
    for (size_t i = cascade.bestFirst.size(); i-- > 0;) {
      const Kind* kind = cascade.bestFirst[i];
      if (!kind || (kind == &kThumbnailKind && HxPlatformInfo::current().isAndroid)) continue;
      const Picture single =
          singleB(*kind, photoId, kind == &kThumbnailKind ? md5Hint : std::string(), gate);
      if (cascade.isSequential && i > 0) gate = both(gate, hasEndedB(single));
      if (worstFirst.empty() && scrollingGate) gate = both(gate, *scrollingGate);
      // If a worse rendition fails, its last picture is still shown.
      worstFirst.push(i > 0 ? single->skipErrorsB() : single);
      names.push_back(kind->name);
    }
    return LkReactive::callB(
        [names](Args pictures) {
          for (size_t i = names.size(); i-- > 0;)
            if (pictures[i].as<LkImage>()) return Values{pictures[i], names[i]};
          return Values{};
        },
        worstFirst);
  };
  // A picture that waits for the gate of its own screen isn't shared with other screens.
  const std::string key = std::string(cascade.name) + ":" + photoId;
  AnyBehavior known = LkReactive::fetchCachedBehavior(shown_, key);
  if (!known && gate) return deliveredB(photoId, combine());
  return deliveredB(photoId, shared(shown_, key, combine));
}

HxZuRenditionServer::Picture HxZuRenditionServer::singleB(const Kind& kind,
                                                          const std::string& photoId,
                                                          const std::string& md5Hint,
                                                          const Gate& gate) {
  // A picture stays until a new one is there.
  auto isThere = [](Value picture) { return !picture.isAbsent(); };
  const std::string key = std::string(kind.name) + ":" + photoId;
  if (gate && !LkReactive::fetchCachedBehavior(shown_, key)) {
    AnyBehavior gated = (*gate)->mapSwitchB(
        [server = Ref(this), &kind, photoId, md5Hint](Value isReady) -> AnyBehavior {
          if (isReady != true) return constantB();
          return server->singleB(kind, photoId, md5Hint);
        });
    return Picture(gated->filterB(isThere));
  }
  return Picture(shared(shown_, key, [&] {
    // The callback holds `downloader`, so the download goes on as long as somebody uses the
    // picture.
    return lookedUpB(kind, photoId, md5Hint)
        ->filterB([isThere, downloader = files_->downloaderB(photoId, kind.rendition)](
                      Value picture) { return isThere(picture); });
  }));
}

AnyBehavior HxZuRenditionServer::lookedUpB(const Kind& kind, const std::string& photoId,
                                           const std::string& md5Hint) {
  Table logEntry = kind.isPreview ? recordRecentPreview(kind, photoId, md5Hint) : Table();
  return md5B(kind.rendition, photoId, md5Hint)
      ->mapSwitchB([server = Ref(this), &kind, photoId, logEntry](Value md5) -> AnyBehavior {
        Table entry = logEntry;
        entry.set("md5_resolved", md5);
        entry.set("time_md5_resolved", LkDate::timeInIso8601Format());
        server->timings_->recordStage(photoId, kind.name, Stage::md5);
        if (!md5.isText() || md5 == "") return constantB();
        return server->decodedB(kind, md5.toText())
            ->mapB([server, &kind, photoId, md5, entry](Value picture, Value state) {
              const bool isMissing = state == "cache miss";
              if (isMissing || !picture.isAbsent()) {
                Table found = entry;
                found.set("imageFoundInLocalCache", !isMissing);
                found.set("time_cacheRead", LkDate::timeInIso8601Format());
              }
              if (isMissing)
                server->files_->replaceMissingP(photoId, &kind.rendition, md5.toText());
              return picture.isAbsent() ? Values{} : Values{picture, kind.name};
            });
      });
}

AnyBehavior HxZuRenditionServer::decodedB(const Kind& kind, const std::string& md5) {
  const std::string key = std::string(kind.name) + ":" + md5;
  if (Value picture = memoryOf(kind).getData(key); !picture.isAbsent()) return constantB(picture);
  return shared(decoded_, key, [&]() -> AnyBehavior {
    const auto priority =
        &kind == &kThumbnailKind ? LkDataCache::Priority::high : LkDataCache::Priority::low;
    return cache_->getB(md5, priority)
        ->mapSwitchB([server = Ref(this), &kind, key](
                         std::optional<Ref<DataBlob>> jpeg,
                         std::optional<std::string> state) -> AnyBehavior {
          if (!jpeg) return constantB({Value(), Value(state)});
          std::optional<double> size;
          if (&kind == &kSmallPreviewKind) size = smallPreviewSize();
          auto decoded = RenditionFiles::decoder()
                             .requestP(LkJpegDecodeServiceEPInit::decode(*jpeg, size))
                             ->observeP([server, &kind, key](const Outcome& decoded) {
                               if (decoded.isData()) server->memoryOf(kind).add(key, decoded[0]);
                               if (decoded.isError())
                                 Universe::current().process().print(
                                     "rawGetDeviceImageB: decode jpeg data failed with message " +
                                     decoded.message());
                             });
          return LkReactivePromiseBridge::promiseToBehavior(decoded);
        });
  });
}

// Looking up the MD5 under which the data cache stores a rendition.

Behavior<Value> HxZuRenditionServer::md5B(const AssetPicture& rendition, const std::string& photoId,
                                          const std::string& hint) {
  const std::string key = std::string(rendition.name) + ":" + photoId;
  return Behavior<Value>(shared(md5s_, key, [&]() -> AnyBehavior {
    const AnyBehavior downloaded =
        files_->downloadedMd5B(photoId, rendition, hint.empty() ? Value() : hint);
    AnyBehavior known;
    if (hint.empty()) {
      known = knownMd5B(rendition, photoId);
    } else {
      known = LkReactiveTimer::falseThenTrueB(kHintIsGoodFor)
                  ->mapSwitchB([server = Ref(this), &rendition, photoId](bool isTime) {
                    return isTime && !server->hasBeenOrWillBeClosed()
                               ? server->knownMd5B(rendition, photoId)
                               : Behavior<Value>(constantB());
                  });
    }
    return LkReactive::callB(
        [](Value known, Value downloaded) { return known.isText() ? known : downloaded; },
        {Value(known), Value(downloaded)});
  }));
}

Behavior<Value> HxZuRenditionServer::knownMd5B(const AssetPicture& rendition,
                                               const std::string& photoId) {
  static constexpr const AssetPicture* kColumns[] = {
      &AssetPicture::kThumbnail, &AssetPicture::kThumbnail2x, &AssetPicture::kPreview,
      &RenditionFiles::kMaster};
  // The index often answers before the document has been read.
  const Value indexed = shared(md5s_, photoId, [&]() -> AnyBehavior {
    return catalog_->indexStore()
        .queryB("SELECT thumbnail, thumbnail2x, preview, master FROM coreMD5 WHERE docId == ?",
                {photoId}, {.cacheKey = "md5:" + photoId})
        ->mapB([server = Ref(this), photoId](Value rows) {
          for (const AssetPicture* each : kColumns)
            server->timings_->recordStage(photoId, each->name, Stage::md5QueryResult);
          return rows;
        });
  });
  const size_t column = std::ranges::find(kColumns, &rendition) - std::begin(kColumns);
  AnyBehavior known = LkReactive::callB(
      [&rendition, column](Value photo, Value rows) -> Value {
        const Table document = photo.tableOrEmpty();
        if (auto md5 = rendition.fields.md5.in(document)) return *md5;
        return Parameter<Rows>::fits(rows) ? Parameter<Rows>::read(rows)[0].value(column) : Value();
      },
      {Value(catalog_->docStore().docValueB(Document::kAsset, photoId)), indexed});
  return Behavior<Value>(known->mapB([server = Ref(this), &rendition, photoId](Value md5) {
    if (!md5.isText()) return md5;
    HxZuRenditionServerUtils::touchRendition(*server->catalog_, photoId, rendition.name);
    if (&rendition == &AssetPicture::kPreview) server->recordKnownMd5(photoId, md5);
    return md5;
  }));
}

// Memory.

LkMemoryCache& HxZuRenditionServer::memoryOf(const Kind& kind) {
  return kind.isPreview ? previews_ : thumbnails_;
}

void HxZuRenditionServer::releasePictures() {
  thumbnails_.flush();
  previews_.flush();
  shown_ = {};
}

void HxZuRenditionServer::flushPreviewCache() {
  previews_.flush();
  releaseUnusedObjects();
}

void HxZuRenditionServer::setUseMinimalThumbnailCache(bool isMinimal) {
  thumbnails_.adjustMaximumEntries(mostThumbnails(isMinimal));
  if (isMinimal) releaseUnusedObjects();
}

// The diagnostic log.

Table HxZuRenditionServer::recordRecentPreview(const Kind& kind, const std::string& photoId,
                                               const std::string& hint) {
  constexpr size_t kMost = 10;
  if (recentPreviews_.size() == kMost) recentPreviews_.pop_front();
  return recentPreviews_.emplace_back(Table{{"photoId", photoId},
                                            {"md5hint", hint.empty() ? Value() : Value(hint)},
                                            {"renditionName", kind.name},
                                            {"time_00", LkDate::timeInIso8601Format()}});
}

void HxZuRenditionServer::recordKnownMd5(const std::string& photoId, const Value& md5) {
  for (Table& preview : recentPreviews_) {
    if (preview["photoId"] != photoId) continue;
    preview.set("md5", md5);
    preview.set("time_md5", LkDate::timeInIso8601Format());
  }
}

LogSection HxZuRenditionServer::logSection() {
  Table previews;
  for (const Table& preview : recentPreviews_) previews.append(preview);
  return {.name = "Rendition Server",
          .id = "HxZuRenditionServer" + catalog_->getCatalogId(),
          .weight = 3000,
          .body = Table{{"catalogId", catalog_->getCatalogId()},
                        {"cacheEpochB", ZuEpoch::cacheEpochB(*catalog_)},
                        {"cacheSize", catalog_->indexStore()
                                          .queryP("SELECT sum( size ) FROM cacheReferences")
                                          ->mapDataP([](Rows rows) { return rows[0].value(0); })},
                        {"recentPreviews", previews},
                        {"velocity", timings_->visualize()}}};
}

}  // namespace talvo
