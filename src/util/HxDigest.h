#pragma once

// Message digests, of bytes that are there or come piece by piece. Any thread may make them.
//
//   HxDigest::digest(photo, "SHA256").hex
//   HxDigest::hmac(request, "SHA1", key).hex
//
// The algorithms are "MD4", "MD5", "SHA1", "SHA256", "SHA384" and "SHA512"; another one raises an
// Error.

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

namespace talvo {

class HxDigest final {
 public:
  explicit HxDigest(std::string_view algorithm);
  /// The digest of whoever knows the key (HMAC).
  HxDigest(std::string_view algorithm, std::string_view key);
  HxDigest(HxDigest&&) noexcept;
  ~HxDigest();

  struct Sum {
    /// Two lower-case digits for each byte.
    std::string hex;
    std::string bytes;
  };
  void update(std::string_view bytes);
  /// Of all that was added so far.
  Sum digest() const;

  static Sum digest(std::string_view bytes, std::string_view algorithm);
  static Sum hmac(std::string_view bytes, std::string_view algorithm, std::string_view key);
  /// Reads a file of any size piece by piece. Raises a DiskError when it can't be read.
  static Sum digestFile(const std::string& path, std::string_view algorithm);

  /// Needs 32 MB and a tenth of a second.
  static constexpr uint64_t kPasswordCost = 1 << 15;
  /// What may be kept of a password to recognise it later. Making it costs so much that nobody who
  /// gets hold of it can try many passwords. The salt is chance, kept beside it: each password has
  /// its own. Tests that sign up many people take a low cost, which is a power of two.
  static Sum ofPassword(std::string_view password, std::string_view salt,
                        uint64_t cost = kPasswordCost);

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace talvo
