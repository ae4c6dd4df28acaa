/*
 * Computes digests, HMACs and password hashes with OpenSSL. An object holds one running context,
 * plain or keyed depending on the constructor; update feeds it and digest() finishes a copy. hmac
 * and digestFile run through such an object, while the digest of a whole text and ofPassword need
 * only one OpenSSL call. Results leave through sumOf, which gives the same bytes raw and in
 * hexadecimal.
 */
#include "util/HxDigest.h"

#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <openssl/provider.h>

#include "platform/Files.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

constexpr size_t kPiece = 4 << 20;

void check(bool isWell) {
  if (!isWell) throw Error("HxDigest: the digest failed");
}

/// Returns an OpenSSL context with all algorithms. MD4 is in a separate module, since it is
/// obsolete.
OSSL_LIB_CTX* everything() {
  // The obsolete module is loaded into a context of its own, which leaves the process-wide one
  // unchanged. "default" must be named too, since OpenSSL stops loading it by itself once another
  // provider is loaded explicitly.
  static OSSL_LIB_CTX* const context = [] {
    OSSL_LIB_CTX* made = OSSL_LIB_CTX_new();
    OSSL_PROVIDER_load(made, "default");
    OSSL_PROVIDER_load(made, "legacy");
    return made;
  }();
  return context;
}

const EVP_MD* methodOf(std::string_view algorithm) {
  if (algorithm == "MD5") return EVP_md5();
  if (algorithm == "SHA1") return EVP_sha1();
  if (algorithm == "SHA256") return EVP_sha256();
  if (algorithm == "SHA384") return EVP_sha384();
  if (algorithm == "SHA512") return EVP_sha512();
  if (algorithm != "MD4") throw Error("HxDigest: there is no digest " + std::string(algorithm));
  static const EVP_MD* const md4 = EVP_MD_fetch(everything(), "MD4", nullptr);
  check(md4);
  return md4;
}

HxDigest::Sum sumOf(const unsigned char* bytes, size_t size) {
  std::string sum(reinterpret_cast<const char*>(bytes), size);
  return {LkStringUtils::convertToHex(sum), sum};
}

}  // namespace

/// Contains either a digest or a keyed digest (HMAC).
struct HxDigest::State {
  // A constructor sets exactly one of the two. update and digest() choose their branch by whether
  // plain is null.
  std::unique_ptr<EVP_MD_CTX, decltype([](EVP_MD_CTX* it) { EVP_MD_CTX_free(it); })> plain;
  std::unique_ptr<EVP_MAC_CTX, decltype([](EVP_MAC_CTX* it) { EVP_MAC_CTX_free(it); })> keyed;
};

HxDigest::HxDigest(std::string_view algorithm) : state_(std::make_unique<State>()) {
  state_->plain.reset(EVP_MD_CTX_new());
  check(EVP_DigestInit_ex2(state_->plain.get(), methodOf(algorithm), nullptr));
}

HxDigest::HxDigest(std::string_view algorithm, std::string_view key)
    : state_(std::make_unique<State>()) {
  // HMAC looks up its digest by name in the context it was fetched from, so "MD4" is found only
  // because this is everything().
  static EVP_MAC* const hmac = EVP_MAC_fetch(everything(), "HMAC", nullptr);
  std::string name(EVP_MD_get0_name(methodOf(algorithm)));
  // The parameter points into name, which must live until EVP_MAC_init has read it. The length 0
  // lets OpenSSL measure the string.
  OSSL_PARAM parameters[] = {
      OSSL_PARAM_construct_utf8_string(OSSL_MAC_PARAM_DIGEST, name.data(), 0),
      OSSL_PARAM_construct_end()};
  state_->keyed.reset(EVP_MAC_CTX_new(hmac));
  // The pointer must not be null, even if the key is empty.
  auto* bytes = reinterpret_cast<const unsigned char*>(key.empty() ? "" : key.data());
  check(EVP_MAC_init(state_->keyed.get(), bytes, key.size(), parameters));
}

HxDigest::~HxDigest() = default;

void HxDigest::update(std::string_view bytes) {
  auto* data = reinterpret_cast<const unsigned char*>(bytes.data());
  check(state_->plain ? EVP_DigestUpdate(state_->plain.get(), data, bytes.size())
                      : EVP_MAC_update(state_->keyed.get(), data, bytes.size()));
}

HxDigest::Sum HxDigest::digest() const {
  // Finish a copy, so that more bytes can be added to the original.
  unsigned char sum[EVP_MAX_MD_SIZE];
  State copy;
  if (state_->plain) {
    unsigned size = 0;
    copy.plain.reset(EVP_MD_CTX_new());
    check(EVP_MD_CTX_copy_ex(copy.plain.get(), state_->plain.get()) &&
          EVP_DigestFinal_ex(copy.plain.get(), sum, &size));
    return sumOf(sum, size);
  }
  size_t size = 0;
  copy.keyed.reset(EVP_MAC_CTX_dup(state_->keyed.get()));
  check(copy.keyed && EVP_MAC_final(copy.keyed.get(), sum, &size, sizeof sum));
  return sumOf(sum, size);
}

HxDigest::Sum HxDigest::digest(std::string_view bytes, std::string_view algorithm) {
  unsigned char sum[EVP_MAX_MD_SIZE];
  unsigned size = 0;
  check(EVP_Digest(bytes.data(), bytes.size(), sum, &size, methodOf(algorithm), nullptr));
  return sumOf(sum, size);
}

HxDigest::Sum HxDigest::hmac(std::string_view bytes, std::string_view algorithm,
                             std::string_view key) {
  HxDigest digest(algorithm, key);
  digest.update(bytes);
  return digest.digest();
}

HxDigest::Sum HxDigest::digestFile(const std::string& path, std::string_view algorithm) {
  HxDigest digest(algorithm);
  auto file = Files::current().openToRead(path);
  std::string piece(kPiece, '\0');
  // A read of 0 bytes ends the loop. A file of 5,000,000 bytes gives 4,194,304, then 805,696, then
  // 0; only the first size bytes of piece are fresh, so only they are added.
  for (uint64_t offset = 0; size_t size = file->read(offset, piece); offset += size)
    digest.update({piece.data(), size});
  return digest.digest();
}

HxDigest::Sum HxDigest::ofPassword(std::string_view password, std::string_view salt,
                                   uint64_t cost) {
  // scrypt needs about 128 * cost * kBlock bytes: 32 MiB at a cost of 1 << 15. At 1 << 16 it would
  // need slightly more than kMostMemory, and OpenSSL refuses. Changing kBlock or kPasses changes
  // the hashes, so stored ones would no longer match.
  constexpr uint64_t kBlock = 8, kPasses = 3, kMostMemory = 64 << 20;
  unsigned char sum[32];
  check(EVP_PBE_scrypt(password.data(), password.size(),
                       reinterpret_cast<const unsigned char*>(salt.data()), salt.size(), cost,
                       kBlock, kPasses, kMostMemory, sum, sizeof sum));
  return sumOf(sum, sizeof sum);
}

}  // namespace talvo
