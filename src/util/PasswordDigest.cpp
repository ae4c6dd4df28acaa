/*
 * Derives 32 bytes from the password and salt with scrypt and returns them in hexadecimal.
 */
#include "util/PasswordDigest.h"

#include <openssl/evp.h>

#include "core/Error.h"
#include "util/LkStringUtils.h"

namespace talvo {

std::string PasswordDigest::digest(std::string_view password, std::string_view salt,
                                   uint64_t cost) {
  // Other block or pass numbers would give other digests, so stored ones would no longer match.
  // Scrypt takes about 128 * cost * kBlock bytes: 32 MB for a cost of 1 << 15, within this limit.
  constexpr uint64_t kBlock = 8, kPasses = 3, kMostMemory = 64 << 20;

  std::string result(32, '\0');
  if (EVP_PBE_scrypt(password.data(), password.size(),
                     reinterpret_cast<const unsigned char*>(salt.data()), salt.size(), cost, kBlock,
                     kPasses, kMostMemory, reinterpret_cast<unsigned char*>(result.data()),
                     result.size()) != 1)
    throw Error("PasswordDigest: there isn't enough memory");
  return LkStringUtils::convertToHex(result);
}

}  // namespace talvo
