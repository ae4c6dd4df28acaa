#pragma once

// What may be kept of a password to recognise it later. Making it takes a moment and some memory,
// so that nobody who gets hold of it can try many passwords.

#include <cstdint>
#include <string>
#include <string_view>

namespace talvo::PasswordDigest {

/// Needs 32 MB and a tenth of a second.
inline constexpr uint64_t kCost = 1 << 15;

/// In hexadecimal. The salt is chance, kept beside the digest: each password has its own. The cost
/// is a power of two; tests that sign up many people take a low one.
std::string digest(std::string_view password, std::string_view salt, uint64_t cost = kCost);

}  // namespace talvo::PasswordDigest
