#pragma once

// Values on their way to another thread: plain values, data blobs and decoded pictures only, copied
// into one buffer. Nothing else fits in, so a reference can't cross by accident. Blobs and pictures
// share their bytes.

#include <forward_list>
#include <memory>
#include <string>

#include "core/HxCloseSupport.h"
#include "core/Value.h"

namespace talvo {

/// Bytes that threads share; they never change. They lie in a string, or wherever their owner keeps
/// them, such as in a mapped file.
class SharedBytes {
 public:
  SharedBytes() = default;
  SharedBytes(std::shared_ptr<const std::string> bytes) : view_(*bytes), owner_(std::move(bytes)) {}
  SharedBytes(std::string bytes)
      : SharedBytes(std::make_shared<const std::string>(std::move(bytes))) {}
  SharedBytes(std::string_view view, std::shared_ptr<const void> owner)
      : view_(view), owner_(std::move(owner)) {}
  std::string_view view() const noexcept { return view_; }

 private:
  std::string_view view_;
  std::shared_ptr<const void> owner_;
};

/// A data blob as a value. Closing it lets go of the bytes at once; they can't be read any more
/// then. The operations on blobs are in util/LkData.h.
class DataBlob final : public Closeable {
 public:
  explicit DataBlob(SharedBytes bytes) : bytes_(std::move(bytes)) {}
  std::string_view className() const noexcept override { return "LkData"; }
  /// The bytes.
  std::string toText() const override { return std::string(bytes_.view()); }

  // Both raise an Error once the blob has been closed.
  std::string_view view() const { return bytes().view(); }
  const SharedBytes& bytes() const;

 protected:
  void onClose() override { bytes_ = {}; }

 private:
  SharedBytes bytes_;
};

/// A decoded picture as a value, ready for a screen. Closing it lets go of the pixels.
class LkImage final : public Closeable {
 public:
  /// Four bytes a pixel: red, green and blue in sRGB, then 255. Rows from the top, without gaps.
  LkImage(uint32_t width, uint32_t height, SharedBytes pixels)
      : width(width), height(height), pixels_(std::move(pixels)) {}
  std::string_view className() const noexcept override { return "LkImage"; }
  /// "picture 432 × 288".
  std::string toText() const override;

  const uint32_t width;
  const uint32_t height;
  /// Empty once the picture has been closed.
  const SharedBytes& pixels() const noexcept { return pixels_; }

 protected:
  void onClose() override { pixels_ = {}; }

 private:
  SharedBytes pixels_;
};

class PlainValues {
 public:
  PlainValues() = default;
  /// Raises an Error for a function, an object that is no blob or picture, or tables nested deeper
  /// than 100 levels (so also for a table that holds itself).
  explicit PlainValues(Args values) : PlainValues("", values) {}
  /// The same with a name, for messages; it doesn't count as a value.
  static PlainValues named(std::string_view name, Args values = {}) { return {name, values}; }

  std::string_view name() const noexcept;
  /// Copies for the calling thread.
  Values values() const;
  size_t size() const noexcept { return count_; }
  /// What the values weigh, blobs included.
  size_t bytes() const noexcept;

 private:
  PlainValues(std::string_view name, Args values);

  // Kept small, since messages may wait by the hundred thousand.
  std::string buffer_;  // the name, then the values
  std::forward_list<SharedBytes> blobs_;
  uint32_t count_ = 0;
};

}  // namespace talvo
