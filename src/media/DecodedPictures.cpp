#include "media/DecodedPictures.h"

#include "images/LkJpegDecodeServiceEPInit.h"
#include "images/Renditions.h"
#include "media/RenditionFiles.h"
#include "platform/HxPlatformInfo.h"
#include "reactive/LkReactivePromiseBridge.h"

namespace talvo {

namespace {

constexpr size_t kMemory = size_t{512} << 20;  // of all thumbnails, and of all previews

/// The greatest length of a picture's sides in memory, in pixels. A file of a few bytes may contain
/// a picture of hundreds of megabytes, and any member of a library can upload it as a thumbnail. A
/// grid shows dozens of them at once.
constexpr double kLongestSide = 2 * Renditions::kPreviewSide;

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

}  // namespace

DecodedPictures::DecodedPictures(const Ref<LkDataCache>& cache)
    : cache_(cache),
      thumbnails_(mostThumbnails(false), kMemory),
      previews_(mostPreviews(), kMemory) {}

DecodedPictures::Picture DecodedPictures::pictureB(const PictureKind& kind,
                                                   const std::string& md5) {
  const std::string key = std::string(kind.name) + ":" + md5;
  if (Value picture = memoryOf(kind).getData(key); !picture.isAbsent())
    return Picture(LkReactive::constantB(picture));
  return decoded_.get(key, [&] {
    const auto priority = &kind == &PictureKind::kThumbnail ? LkDataCache::Priority::high
                                                            : LkDataCache::Priority::low;
    return cache_->getB(md5, priority)
        ->mapSwitchB([self = Ref(this), &kind, key](std::optional<Ref<DataBlob>> jpeg,
                                                    std::optional<std::string> state) {
          if (!jpeg) return Picture(LkReactive::constantB({Value(), Value(state)}));
          const double size =
              &kind == &PictureKind::kSmallPreview ? smallPreviewSize() : kLongestSide;
          auto decoded = RenditionFiles::decoder()
                             .requestP(LkJpegDecodeServiceEPInit::decode(*jpeg, size))
                             ->observeP([self, &kind, key](const Outcome& decoded) {
                               if (decoded.isData()) self->memoryOf(kind).add(key, decoded[0]);
                               if (decoded.isError())
                                 Universe::current().process().print(
                                     "rawGetDeviceImageB: decode jpeg data failed with message " +
                                     decoded.message());
                             });
          return Picture(LkReactivePromiseBridge::promiseToBehavior(AnyPromise(decoded)));
        });
  });
}

void DecodedPictures::flush() {
  thumbnails_.flush();
  previews_.flush();
}

void DecodedPictures::flushPreviews() {
  previews_.flush();
  releaseUnusedObjects();
}

void DecodedPictures::setUseMinimalThumbnailCache(bool isMinimal) {
  thumbnails_.adjustMaximumEntries(mostThumbnails(isMinimal));
  if (isMinimal) releaseUnusedObjects();
}

}  // namespace talvo
