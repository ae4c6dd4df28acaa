#include "core/PlainValues.h"

#include <bit>
#include <cmath>
#include <limits>

#include "core/Error.h"
#include "core/HxUnknown.h"
#include "core/JsonNull.h"
#include "core/NestingLimit.h"
#include "core/Table.h"

namespace talvo {

namespace {

// The format of the buffer: before each value, one byte says what follows. Lengths and counts have
// 32 bits. Numbers are stored in the machine's byte order, since only this program reads them.
enum class Tag : uint8_t {
  absent,
  no,
  yes,
  integer,
  number,
  text,
  table,
  record,  // a table with the same keys as the last one before it
  blob,
  image,
  null,
  unknown
};
// From this value on, the byte begins a short text and also contains its length.
constexpr uint8_t kShortText = 0x40;
constexpr size_t kLongestShortText = 0xff - kShortText;

class Writer {
 public:
  Writer(std::string& buffer, std::forward_list<SharedBytes>& blobs)
      : buffer_(buffer), blobs_(blobs), lastBlob_(blobs.before_begin()) {}

  void write(const Value& value, int depth = 0) {
    switch (value.kind()) {
      case Value::Kind::absent:
        return put(Tag::absent);
      case Value::Kind::boolean:
        return put(value.boolean() ? Tag::yes : Tag::no);
      case Value::Kind::number:
        return writeNumber(value.number());
      case Value::Kind::text:
        return writeText(value.text());
      case Value::Kind::table: {
        if (depth == kDeepestNesting)
          throw Error("Messages can't hold recursive tables, or nested tables deeper than " +
                      std::to_string(kDeepestNesting) + " levels");
        Table table = value.table();
        // Nearly all records of a list have the same keys, which are written only once.
        const bool repeatsKeys = last_.isTable() && table.hasKeysOf(last_.table());
        put(repeatsKeys ? Tag::record : Tag::table);
        if (!repeatsKeys) {
          put(static_cast<uint32_t>(table.length()));
          put(static_cast<uint32_t>(table.count()));
        }
        const size_t start = buffer_.size();
        size_t written = 0;
        for (auto [key, element] : table) {
          if (!repeatsKeys) write(key, depth + 1);
          write(element, depth + 1);
          if (++written == kSample) reserveFor(table.count(), start);
        }
        last_ = value;
        return;
      }
      case Value::Kind::function:
        throw Error("Messages can't hold a function");
      case Value::Kind::object:
        return writeObject(value);
    }
  }
  void writeText(std::string_view text) {
    if (text.size() <= kLongestShortText) {
      put(static_cast<uint8_t>(kShortText + text.size()));
    } else {
      put(Tag::text);
      put(static_cast<uint32_t>(text.size()));
    }
    buffer_ += text;
  }

 private:
  /// Reserves memory for a table with `count` elements, once the first `kSample` of them have been
  /// written from `start` on. Without that, the buffer of a list of all photos would be copied each
  /// time it grows, which takes longer than writing it.
  void reserveFor(size_t count, size_t start) {
    const size_t soFar = buffer_.size() - start;
    buffer_.reserve(start + soFar * count / kSample * 9 / 8);
  }
  static constexpr size_t kSample = 1000;

  template <class T>
  void put(T data) {
    buffer_.append(reinterpret_cast<const char*>(&data), sizeof data);
  }
  void writeNumber(double number) {
    // Most numbers are small integers, which are stored in half the space.
    bool isSmall = std::abs(number) <= std::numeric_limits<int32_t>::max();
    if (auto integer = static_cast<int32_t>(isSmall ? number : 0);
        std::bit_cast<uint64_t>(static_cast<double>(integer)) == std::bit_cast<uint64_t>(number)) {
      put(Tag::integer);
      put(integer);
    } else {
      put(Tag::number);
      put(number);
    }
  }
  void writeObject(const Value& value) {
    if (auto* blob = value.as<DataBlob>()) {
      put(Tag::blob);
      lastBlob_ = blobs_.insert_after(lastBlob_, blob->bytes());
    } else if (auto* image = value.as<LkImage>()) {
      put(Tag::image);
      put(image->width);
      put(image->height);
      lastBlob_ = blobs_.insert_after(lastBlob_, image->pixels());
    } else if (JsonNull::isNull(value)) {
      put(Tag::null);
    } else if (HxUnknown::isUnknown(value)) {
      put(Tag::unknown);
    } else {
      throw Error("Messages can't hold an object of class " +
                  std::string(value.object()->className()));
    }
  }

  std::string& buffer_;
  std::forward_list<SharedBytes>& blobs_;
  std::forward_list<SharedBytes>::iterator lastBlob_;
  Value last_;  // the last table
};

class Reader {
 public:
  Reader(const std::string& buffer, const std::forward_list<SharedBytes>& blobs)
      : next_(buffer.data()), blob_(blobs.begin()) {}

  Value read() {
    auto first = take<uint8_t>();
    if (first >= kShortText) return takeText(first - kShortText);
    switch (static_cast<Tag>(first)) {
      case Tag::absent:
        return {};
      case Tag::no:
        return false;
      case Tag::yes:
        return true;
      case Tag::integer:
        return take<int32_t>();
      case Tag::number:
        return take<double>();
      case Tag::text:
        return takeText(take<uint32_t>());
      case Tag::table: {
        Table table;
        size_t length = take<uint32_t>();
        size_t left = take<uint32_t>();
        table.reserve(length, left - length);
        for (; left > 0; left--) {
          Value key = read();
          table.set(std::move(key), read());
        }
        return last_ = table;
      }
      case Tag::record:
        return last_ = last_.table().withValuesFrom([this] { return read(); });
      case Tag::blob:
        return make<DataBlob>(*blob_++);
      case Tag::image: {
        auto width = take<uint32_t>(), height = take<uint32_t>();
        return make<LkImage>(width, height, *blob_++);
      }
      case Tag::null:
        return JsonNull::value();
      case Tag::unknown:
        return HxUnknown::value();
    }
    __builtin_unreachable();
  }
  std::string_view readText() {
    auto first = take<uint8_t>();
    return takeText(first >= kShortText ? first - kShortText : take<uint32_t>());
  }

 private:
  std::string_view takeText(size_t size) { return {std::exchange(next_, next_ + size), size}; }
  template <class T>
  T take() {
    T data;
    std::memcpy(&data, next_, sizeof data);
    next_ += sizeof data;
    return data;
  }

  const char* next_;
  std::forward_list<SharedBytes>::const_iterator blob_;
  Value last_;  // the last table
};

}  // namespace

const SharedBytes& DataBlob::bytes() const {
  if (hasBeenOrWillBeClosed()) throw Error("LkData: the data has been closed");
  return bytes_;
}

std::string LkImage::toText() const {
  return "picture " + std::to_string(width) + " × " + std::to_string(height);
}

PlainValues::PlainValues(std::string_view name, Args values)
    : count_(static_cast<uint32_t>(values.size())) {
  Writer writer(buffer_, blobs_);
  writer.writeText(name);
  for (const Value& value : values) writer.write(value);
}

std::string_view PlainValues::name() const noexcept {
  return buffer_.empty() ? "" : Reader(buffer_, blobs_).readText();
}

Values PlainValues::values() const {
  Values result;
  if (count_ == 0) return result;
  Reader reader(buffer_, blobs_);
  reader.readText();  // skip the name
  for (uint32_t i = 0; i < count_; i++) result.push(reader.read());
  return result;
}

}  // namespace talvo
