/*
 * Reads HEIC pictures with libheif. Both `readFacts` and `decode` build a `Reader`, which opens
 * the bytes, finds the primary image and checks its size before anything else happens. `readFacts`
 * then collects the colour profile and metadata, while `decode` copies the pixels row by row and
 * puts them on white. Failures reported by libheif become an Error through `check`.
 */
#include <libheif/heif.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "core/Error.h"
#include "images/Codec.h"
#include "images/HevcDecoder.h"

namespace talvo {

namespace {

void check(const heif_error& error) {
  if (error.code != heif_error_Ok) throw Error("HEIC: " + std::string(error.message));
}

template <class T>
using Owned = std::unique_ptr<T, void (*)(T*)>;
template <class T>
using OwnedConst = std::unique_ptr<T, void (*)(const T*)>;

// Keeps the context and the primary image's handle together. The context reads from the caller's
// bytes without a copy, so they have to outlive this object.
class Reader {
 public:
  explicit Reader(std::string_view bytes) {
    useLibavForHeic();
    check(heif_context_read_from_memory_without_copy(context_.get(), bytes.data(), bytes.size(),
                                                     nullptr));
    heif_image_handle* handle = nullptr;
    check(heif_context_get_primary_image_handle(context_.get(), &handle));
    handle_.reset(handle);
    checkSize(size(), bytes);
    // The tiles may claim to make a larger picture than the header says. Only a little more is
    // allowed, for tiles that reach beyond the edges.
    heif_context_set_maximum_image_size_limit(context_.get(),
                                              std::max(size().width, size().height) + 1024);
  }
  const heif_image_handle* get() const noexcept { return handle_.get(); }
  Size size() const noexcept {
    return {heif_image_handle_get_width(get()), heif_image_handle_get_height(get())};
  }

 private:
  // Declared before the handle, so that it's destroyed after it.
  Owned<heif_context> context_{heif_context_alloc(), heif_context_free};
  OwnedConst<heif_image_handle> handle_{nullptr, heif_image_handle_release};
};

std::string metadataOf(const Reader& reader, heif_item_id id) {
  std::string bytes(heif_image_handle_get_metadata_size(reader.get(), id), '\0');
  check(heif_image_handle_get_metadata(reader.get(), id, bytes.data()));
  return bytes;
}

PictureFacts readFacts(std::string_view bytes) {
  const Reader reader(bytes);
  // libheif applies the file's rotations and mirroring itself, and the handle's size already takes
  // them into account. The caller must not turn the picture again.
  PictureFacts facts{.size = reader.size(), .isUpright = true};
  facts.profile.resize(heif_image_handle_get_raw_color_profile_size(reader.get()));
  if (!facts.profile.empty())
    check(heif_image_handle_get_raw_color_profile(reader.get(), facts.profile.data()));
  // Asks for the number of blocks first, since the next call fills an array that must already be
  // large enough.
  std::vector<heif_item_id> ids(
      static_cast<size_t>(heif_image_handle_get_number_of_metadata_blocks(reader.get(), nullptr)));
  heif_image_handle_get_list_of_metadata_block_IDs(reader.get(), nullptr, ids.data(),
                                                   static_cast<int>(ids.size()));
  for (heif_item_id id : ids) {
    const std::string type = heif_image_handle_get_metadata_type(reader.get(), id);
    const std::string contentType = heif_image_handle_get_metadata_content_type(reader.get(), id);
    if (type == "Exif") {
      // The first four bytes are the distance to the beginning of the EXIF data.
      std::string block = metadataOf(reader, id);
      // Without this, `block.size() - 4` below could wrap around to a huge number for a shorter
      // block.
      if (block.size() <= 4) continue;
      uint32_t distance = 0;
      // The highest byte comes first: 0, 0, 1, 2 gives 258, so the EXIF data begins at byte 262 of
      // the block.
      for (size_t i = 0; i < 4; i++) distance = distance << 8 | static_cast<uint8_t>(block[i]);
      // A distance that leads beyond the block leaves `exif` empty instead of making `substr`
      // throw.
      if (distance < block.size() - 4) facts.exif = block.substr(4 + distance);
    } else if (type == "mime" && contentType == "application/rdf+xml") {
      facts.xmp = metadataOf(reader, id);
    }
  }
  return facts;
}

// Ignores the scale and returns the whole picture, which `Codec::decode` allows.
Bitmap decode(std::string_view bytes, double) {
  const Reader reader(bytes);
  checkMemory(reader.size(), bytes);
  heif_image* decoded = nullptr;
  check(heif_decode_image(reader.get(), &decoded, heif_colorspace_RGB, heif_chroma_interleaved_RGBA,
                          nullptr));
  const OwnedConst<heif_image> image(decoded, heif_image_release);
  int stride = 0;
  const uint8_t* plane =
      heif_image_get_plane_readonly(image.get(), heif_channel_interleaved, &stride);
  Bitmap pixels({heif_image_get_width(image.get(), heif_channel_interleaved),
                 heif_image_get_height(image.get(), heif_channel_interleaved)});
  // The rest of the app relies on the size from `readFacts`, so a decoded image of another size is
  // refused.
  if (!plane || pixels.size() != reader.size()) throw Error("HEIC: The picture can't be read");
  // libheif may pad its rows, so `stride` can be larger than `rowBytes()` and the plane can't be
  // copied in one go.
  for (int y = 0; y < pixels.size().height; y++)
    std::memcpy(pixels.row(y), plane + ptrdiff_t{stride} * y,
                static_cast<size_t>(pixels.rowBytes()));
  blendWithWhite(pixels.row(0), pixels.row(pixels.size().height));
  return pixels;
}

constexpr std::string_view kExtensions[] = {"heic", "heif", "hif"};

}  // namespace

constinit const Codec kHeifCodec{
    "image/heic", kExtensions,
    [](std::string_view bytes) {
      // The cap also makes sure that the length fits into an int. The prefix below accepts both
      // image/heic and image/heif, but not image/avif.
      const auto size = static_cast<int>(std::min(bytes.size(), size_t{64}));
      return std::string_view(
                 heif_get_file_mime_type(reinterpret_cast<const uint8_t*>(bytes.data()), size))
          .starts_with("image/hei");
    },
    readFacts, decode};

}  // namespace talvo
