#include "util/LkIdGenerator.h"

#include "core/Universe.h"
#include "platform/Randomness.h"
#include "util/LkStringUtils.h"

namespace talvo::LkIdGenerator {

std::string uuidInLowercaseHex() {
  std::string bytes(16, '\0');
  Universe::current().process().platform<Randomness>().fill(
      std::as_writable_bytes(std::span(bytes)));
  // Set the bits that mark a random UUID (version 4) of the common variant.
  bytes[6] = static_cast<char>((bytes[6] & 0x0f) | 0x40);
  bytes[8] = static_cast<char>((bytes[8] & 0x3f) | 0x80);
  return LkStringUtils::convertToHex(bytes);
}

std::string uuid() { return uuidInLowercaseHex(); }

uint64_t localCounter() {
  struct Counter {
    std::atomic<uint64_t> count = 0;
  };
  return ++Universe::current().process().shared<Counter>().count;
}

}  // namespace talvo::LkIdGenerator
