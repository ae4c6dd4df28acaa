/*
 * Words error codes for people, finds the current process's disks, and reads whole files through
 * the virtual operations of `Files` and `File`.
 */
#include "platform/Files.h"

#include <algorithm>

#include "core/Universe.h"

namespace talvo {

namespace {

std::string reasonOf(int code) {
  // The values of std::errc are those of errno, so a raw code can be cast and compared.
  switch (static_cast<std::errc>(code)) {
    case std::errc::no_space_on_device:
      return "the disk is full";
    case std::errc::read_only_file_system:
      return "the disk is read-only";
    case std::errc::io_error:
      return "the disk reports a fault";
    case std::errc::permission_denied:
    case std::errc::operation_not_permitted:
      return "access is denied";
    case std::errc::no_such_file_or_directory:
      return "it doesn't exist";
    case std::errc::file_exists:
      return "the name is taken";
    case std::errc::directory_not_empty:
      return "the folder isn't empty";
    case std::errc::filename_too_long:
      return "the name is too long";
    case std::errc::invalid_argument:
      return "nothing can have that name";
    default:
      return std::generic_category().message(code);
  }
}

}  // namespace

DiskError::DiskError(std::string_view action, std::string_view path, int code)
    : Error("Can't " + std::string(action) + " " + std::string(path) + ": " + reasonOf(code)),
      code_(code) {}

Files& Files::current() { return Universe::current().process().platform<Files>(); }

std::string Files::read(const std::string& path) {
  constexpr size_t kStep = 1 << 16;
  auto file = openToRead(path);
  auto known = attributes(path);
  std::string bytes;
  // The known size is only a hint. The extra step leaves room for the last read, which gets 0
  // bytes and ends the loop: for a file of 100 bytes at least 65636 are reserved, so the buffer
  // needn't grow.
  bytes.reserve((known ? known->size : 0) + kStep);
  for (size_t size = 0;; size = bytes.size()) {
    // The file may have become longer or shorter meanwhile.
    bytes.resize(std::max(bytes.capacity(), size + kStep));
    // The room is never empty, because 0 bytes read must mean the end of the file.
    size_t got = file->read(size, std::span(bytes).subspan(size));
    bytes.resize(size + got);
    if (got == 0) return bytes;
  }
}

}  // namespace talvo
