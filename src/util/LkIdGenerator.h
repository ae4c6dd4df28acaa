#pragma once

// Fresh identifiers.

#include <cstdint>
#include <string>

namespace talvo::LkIdGenerator {

/// A new record identifier: a random UUID of 32 digits 0 to 9 and a to f.
std::string uuidInLowercaseHex();
/// A new text that matches answers to requests, or makes a file's name unique.
std::string uuid();
/// Greater than any number this gave before in the process. It names stores that threads share.
uint64_t localCounter();

}  // namespace talvo::LkIdGenerator
