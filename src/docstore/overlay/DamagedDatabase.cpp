#include "docstore/overlay/DamagedDatabase.h"

#include <array>
#include <map>
#include <optional>
#include <utility>

#include "core/HxArguments_uuid.h"
#include "platform/Files.h"
#include "util/LkData.h"
#include "util/brisko.h"

namespace talvo {

namespace {

// SQLite's file format is described at sqlite.org/fileformat2.html. All functions below raise an
// Error for bytes that don't follow it.

[[noreturn]] void fail() { throw Error("The row is damaged"); }

/// Removes the first bytes of a text, and returns them.
std::string_view take(std::string_view& bytes, uint64_t count) {
  if (count > bytes.size()) fail();
  const std::string_view taken = bytes.substr(0, count);
  bytes.remove_prefix(count);
  return taken;
}

/// Returns a whole number that is stored in these bytes, the highest first.
uint64_t numberIn(std::string_view bytes) {
  uint64_t number = 0;
  for (const char byte : bytes) number = number << 8 | static_cast<uint8_t>(byte);
  return number;
}

/// Removes a number of variable length, and returns it. Seven bits of each byte belong to it; the
/// eighth says whether another byte follows.
uint64_t takeNumber(std::string_view& bytes) {
  uint64_t number = 0;
  for (int i = 0; i < 8; i++) {
    const uint64_t byte = numberIn(take(bytes, 1));
    number = number << 7 | (byte & 0x7f);
    if (byte < 0x80) return number;
  }
  return number << 8 | numberIn(take(bytes, 1));
}

/// Reads a part of a file. If the file ends before it, the rest of the result is zeros.
std::string read(File& file, uint64_t offset, size_t size) {
  std::string bytes(size, '\0');
  for (size_t filled = 0; filled < size;) {
    const size_t count = file.read(offset + filled, std::span(bytes).subspan(filled));
    if (count == 0) break;
    filled += count;
  }
  return bytes;
}

/// The pages of a database, each as it was written last: in the file, or in the write-ahead log if
/// there still is one.
class Pages {
 public:
  explicit Pages(const std::string& path) : file_(Files::current().openToRead(path)) {
    // The page size is in the file's header, which may be damaged, too.
    const uint64_t size = numberIn(std::string_view(read(*file_, 0, 18)).substr(16));
    if (size >= 512 && size <= 32768 && (size & (size - 1)) == 0) size_ = size;
    count_ = (Files::current().attributes(path)->size + size_ - 1) / size_;
    if (auto log = Files::current().attributes(path + "-wal")) readLog(path + "-wal", log->size);
  }

  uint64_t size() const noexcept { return size_; }
  /// Calls `use` with the number of each page.
  void forEach(const std::function<void(uint64_t number)>& use) const {
    for (uint64_t number = 1; number <= count_; number++) use(number);
    for (auto next = logged_.upper_bound(count_); next != logged_.end(); next++) use(next->first);
  }
  /// Returns a page. The first one has the number 1. Raises an Error if there is no such page.
  std::string page(uint64_t number) const {
    if (const auto logged = logged_.find(number); logged != logged_.end())
      return read(*log_, logged->second, size_);
    if (number == 0 || number > count_) fail();
    return read(*file_, (number - 1) * size_, size_);
  }

 private:
  /// Finds the latest version of each page in the write-ahead log. Leaves out the pages of a
  /// transaction that wasn't completed: the last page of a complete one is marked.
  void readLog(const std::string& path, uint64_t end) {
    constexpr uint64_t kLogHeader = 32, kHeader = 24;
    log_ = Files::current().openToRead(path);
    const std::string salt = read(*log_, 16, 8);  // differs in what is left of an earlier log
    std::map<uint64_t, uint64_t> transaction;
    for (uint64_t at = kLogHeader; at + kHeader + size_ <= end; at += kHeader + size_) {
      const std::string header = read(*log_, at, kHeader);
      const std::string_view fields = header;
      if (fields.substr(8, 8) != salt) return;
      transaction[numberIn(fields.substr(0, 4))] = at + kHeader;
      if (numberIn(fields.substr(4, 4)) == 0) continue;
      for (const auto& [number, place] : std::exchange(transaction, {})) logged_[number] = place;
    }
  }

  std::unique_ptr<File> file_, log_;
  uint64_t size_ = 4096;
  uint64_t count_;                       // of the pages in the file
  std::map<uint64_t, uint64_t> logged_;  // where each page is in the log
};

/// Returns the bytes of the row that begins here. A long row continues on other pages; how much of
/// it is on the first one follows from the file format.
std::string rowAt(const Pages& pages, std::string_view bytes) {
  constexpr uint64_t kLongest = 16 << 20;
  const uint64_t length = takeNumber(bytes);
  takeNumber(bytes);  // SQLite's own id of the row
  if (length > kLongest) fail();
  const uint64_t most = pages.size() - 35;
  if (length <= most) return std::string(take(bytes, length));
  const uint64_t least = (pages.size() - 12) * 32 / 255 - 23;
  const uint64_t wanted = least + (length - least) % (pages.size() - 4);
  std::string row(take(bytes, wanted <= most ? wanted : least));
  uint64_t next = numberIn(take(bytes, 4));
  while (row.size() < length) {
    const std::string page = pages.page(next);
    std::string_view rest = page;
    next = numberIn(take(rest, 4));
    row += rest.substr(0, length - row.size());
  }
  return row;
}

bool canBeDecoded(std::string_view bytes) try {
  return brisko::decode(bytes)[0].isTable();
} catch (const Error&) {
  return false;
}

/// Returns the document in a row; std::nullopt for rows of other tables.
std::optional<DamagedDatabase::Row> documentIn(std::string_view row) {
  std::string_view types = row;
  const uint64_t headerSize = takeNumber(types);
  std::string_view values = row;
  take(values, headerSize);
  types = types.substr(0, types.size() - values.size());

  // A type below 12 is a number, or NULL. Others include the length: even ones of bytes, and odd
  // ones of text.
  struct Column {
    uint64_t type;
    std::string_view value;
    bool isText() const { return type > 12 && type % 2 == 1; }
    bool isBytes() const { return type >= 12 && type % 2 == 0; }
  };
  constexpr std::array<uint64_t, 12> kSizes{0, 1, 2, 3, 4, 6, 8, 8, 0, 0, 0, 0};
  constexpr uint64_t kOne = 9;  // the number 1, which needs no value
  std::array<Column, 7> columns;
  for (auto& [type, value] : columns) {
    if (types.empty()) return std::nullopt;
    type = takeNumber(types);
    value = take(values, type < kSizes.size() ? kSizes[type] : (type - kSizes.size()) / 2);
  }
  const auto& [docId, docType, counter, lockCount, unused, server, overlay] = columns;
  const uint64_t changeCounter = counter.type == kOne ? 1 : numberIn(counter.value);
  constexpr uint64_t kHighest = uint64_t{1} << 48;
  if (!types.empty() || !docId.isText() || !HxArguments_uuid::isUuid(docId.value) ||
      !docType.isText() || counter.type >= kSizes.size() || changeCounter > kHighest)
    return std::nullopt;
  // Without its overlay, the document would look as if nobody had edited it.
  if (!overlay.value.empty() && !canBeDecoded(overlay.value)) return std::nullopt;
  auto encoded = [](const Column& column) {
    if (!column.isBytes() || !canBeDecoded(column.value)) return Value();
    return Value(LkData::make(std::string(column.value)));
  };
  return DamagedDatabase::Row{.docId = docId.value,
                              .docType = docType.value,
                              .changeCounter = static_cast<int64_t>(changeCounter),
                              .serverBaseValue = encoded(server),
                              .localOverlay = encoded(overlay)};
}

}  // namespace

void DamagedDatabase::readDocuments(const std::string& path,
                                    const std::function<void(const Row&)>& use) {
  constexpr uint64_t kFileHeader = 100, kPageHeader = 8;
  constexpr char kHasRows = 13;
  const Pages pages(path);
  pages.forEach([&](uint64_t number) {
    const std::string bytes = pages.page(number);
    const std::string_view page = bytes;
    const uint64_t begin = number == 1 ? kFileHeader : 0;
    if (page[begin] != kHasRows) return;
    // The positions of the rows follow the page's header.
    const uint64_t most = (page.size() - begin - kPageHeader) / 2;
    const uint64_t rows = std::min(most, numberIn(page.substr(begin + 3, 2)));
    for (uint64_t i = 0; i < rows; i++) {
      const uint64_t at = numberIn(page.substr(begin + kPageHeader + 2 * i, 2));
      std::string row;
      std::optional<Row> document;
      try {
        if (at >= page.size()) fail();
        row = rowAt(pages, page.substr(at));
        document = documentIn(row);
      } catch (const DiskError&) {
        throw;
      } catch (const Error&) {
        continue;
      }
      if (document) use(*document);
    }
  });
}

}  // namespace talvo
