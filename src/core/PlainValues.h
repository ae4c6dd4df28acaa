#pragma once

// Values that are sent to another thread. Only plain values, data blobs and decoded pictures are
// accepted, and they are copied into one buffer. So no reference to an object can reach another
// thread by accident. Blobs and pictures share their bytes instead of copying them.

#include <forward_list>
#include <memory>
#include <string>

#include "core/HxCloseSupport.h"
#include "core/Value.h"

namespace talvo {

/// Immutable bytes that several threads can share. They are stored in a string, or in any other
/// memory that `owner` keeps alive, such as a mapped file.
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

/// A value that holds binary data. Closing it releases the bytes immediately; reading them then
/// raises an Error. Operations on blobs are in util/LkData.h.
class DataBlob final : public Closeable {
 public:
  explicit DataBlob(SharedBytes bytes) : bytes_(std::move(bytes)) {}
  std::string_view className() const noexcept override { return "LkData"; }
  /// Returns a copy of the bytes; an empty text after the blob has been closed.
  std::string toText() const override { return std::string(bytes_.view()); }

  // Both functions raise an Error if the blob has been closed.
  std::string_view view() const { return bytes().view(); }
  const SharedBytes& bytes() const;

 protected:
  void onClose() override { bytes_ = {}; }

 private:
  SharedBytes bytes_;
};

/// A value that holds a decoded picture, ready to be drawn. Closing it releases the pixels.
class LkImage final : public Closeable {
 public:
  /// `pixels` has four bytes per pixel: red, green and blue in sRGB, then 255. Rows go from top to
  /// bottom, without padding.
  LkImage(uint32_t width, uint32_t height, SharedBytes pixels)
      : width(width), height(height), pixels_(std::move(pixels)) {}
  std::string_view className() const noexcept override { return "LkImage"; }
  /// Returns the size as text, such as "picture 432 × 288".
  std::string toText() const override;

  const uint32_t width;
  const uint32_t height;
  /// The pixels; empty after the picture has been closed.
  const SharedBytes& pixels() const noexcept { return pixels_; }

 protected:
  void onClose() override { pixels_ = {}; }

 private:
  SharedBytes pixels_;
};

/// An immutable copy of several values that can be sent to any thread.
class PlainValues {
 public:
  PlainValues() = default;
  /// Copies the values. The only objects accepted are DataBlobs, LkImages, JSON's null and the
  /// unknown value. Raises an Error for any other object, for a closed DataBlob, for a function,
  /// and for tables nested deeper than 100 levels (which includes a table that contains itself).
  explicit PlainValues(Args values) : PlainValues("", values) {}
  /// Copies the values, as the constructor does, and adds a name for use in messages. The name
  /// isn't counted as a value.
  static PlainValues named(std::string_view name, Args values = {}) { return {name, values}; }

  std::string_view name() const noexcept;
  /// Returns copies of the values, for use on the calling thread.
  Values values() const;

 private:
  PlainValues(std::string_view name, Args values);

  // This class is kept small, since hundreds of thousands of messages may be waiting.
  std::string buffer_;  // the name, then the values
  std::forward_list<SharedBytes> blobs_;
  uint32_t count_ = 0;
};

}  // namespace talvo
