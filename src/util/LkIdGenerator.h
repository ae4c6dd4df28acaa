#pragma once

// Creates new identifiers.

#include <cstdint>
#include <string>

namespace talvo::LkIdGenerator {

/// Returns a random UUID of 32 lower-case hexadecimal digits, for a new record.
std::string uuidInLowercaseHex();
/// Returns a new random text, to match responses to requests or to make a file name unique.
std::string uuid();
/// Returns a number that is greater than all numbers returned before in this process. Used to name
/// stores that several threads share.
uint64_t localCounter();

}  // namespace talvo::LkIdGenerator
