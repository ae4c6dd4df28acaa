#pragma once

// Message digests (hashes) of bytes that are available as a whole or arrive in pieces. Can be used
// on any thread.
//
//   HxDigest::digest(photo, "SHA256").hex
//   HxDigest::hmac(request, "SHA1", key).hex
//
// The algorithms are "MD4", "MD5", "SHA1", "SHA256", "SHA384" and "SHA512". Any other name raises
// an Error.

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

namespace talvo {

class HxDigest final {
 public:
  /// Starts a digest, to which `update` adds bytes.
  explicit HxDigest(std::string_view algorithm);
  /// Starts a digest with a key (HMAC), which only somebody who knows the key can compute.
  HxDigest(std::string_view algorithm, std::string_view key);
  ~HxDigest();

  struct Sum {
    /// The bytes in hexadecimal, with lower-case digits.
    std::string hex;
    std::string bytes;
  };
  void update(std::string_view bytes);
  /// Returns the digest of all bytes added so far. More can be added afterwards.
  Sum digest() const;

  static Sum digest(std::string_view bytes, std::string_view algorithm);
  static Sum hmac(std::string_view bytes, std::string_view algorithm, std::string_view key);
  /// Returns the digest of a file, which may be larger than the memory. Raises a DiskError if the
  /// file can't be read.
  static Sum digestFile(const std::string& path, std::string_view algorithm);

  /// A cost at which hashing one password takes 32 MB of memory and a tenth of a second.
  static constexpr uint64_t kPasswordCost = 1 << 15;
  /// Returns a slow hash of a password, which can be stored to recognise the password later. It is
  /// so expensive to compute that somebody who steals the hash can't try many passwords. `salt`
  /// must be random and different for each password, and is stored next to the hash. `cost` must be
  /// a power of two; tests that create many users choose a low one.
  static Sum ofPassword(std::string_view password, std::string_view salt,
                        uint64_t cost = kPasswordCost);

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace talvo
