/*
 * Compares HxDigest with known sums, and its ways of computing a sum with one another: at once,
 * byte by byte and from a file. The password test checks that password, salt and cost each
 * influence the hash.
 */
#include "util/HxDigest.h"

#include "testing/ErrorOf.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

struct HxDigestTest : sim::Simulated {};

// The sums in the first test belong to exactly these 43 bytes.
const std::string kSentence = "The quick brown fox jumps over the lazy dog";

TEST_F(HxDigestTest, GivesThePublishedSums) {
  const struct {
    const char *algorithm, *plain, *keyed;
  } cases[] = {
      {"MD4", "1bee69a46ba811185c194762abaeae90", "8d3366c440a9c65124ab0b5f4ca27338"},
      {"MD5", "9e107d9d372bb6826bd81d3542a419d6", "80070713463e7749b90c2dc24911e275"},
      {"SHA1", "2fd4e1c67a2d28fced849ee1bb76e7391b93eb12",
       "de7c9b85b8b78aa6bc8a7a36f70a90701c9db4d9"},
      {"SHA256", "d7a8fbb307d7809469ca9abcb0082e4f8d5651e46d3cdb762d02d0bf37c9e592",
       "f7bc83f430538424b13298e6aa6fb143ef4d59a14946175997479dbc2d1a3cd8"},
      {"SHA512",
       "07e547d9586f6a73f73fbac0435ed76951218fb7d0c8d788a309d785436bbb642e93a252a954f23912547d1e8a3"
       "b"
       "5ed6e1bfd7097821233fa0538f3db854fee6",
       "b42af09057bac1e2d41708e48a902e09b5ff7f12ab428a4fe86653c73dd248fb82f948a549f7b791a5b41915ee4"
       "d"
       "1ec3935357e4e2317250d0372afa2ebeeb3a"},
  };
  for (auto& [algorithm, plain, keyed] : cases) {
    EXPECT_EQ(HxDigest::digest(kSentence, algorithm).hex, plain);
    EXPECT_EQ(HxDigest::hmac(kSentence, algorithm, "key").hex, keyed) << algorithm;
    // Add the bytes in pieces, and ask for the digest in between.
    HxDigest ofPieces(algorithm);
    HxDigest keyedOfPieces(algorithm, "key");
    for (char c : kSentence) {
      for (HxDigest* digest : {&ofPieces, &keyedOfPieces}) {
        // If digest() finished the running context instead of a copy, the next update would fail
        // or the final sum would differ.
        digest->update({&c, 1});
        digest->digest();
      }
    }
    EXPECT_EQ(ofPieces.digest().hex, plain);
    EXPECT_EQ(keyedOfPieces.digest().hex, keyed);
  }
  EXPECT_EQ(errorOf([] { HxDigest("CRC32"); }), "HxDigest: there is no digest CRC32");
}

TEST_F(HxDigestTest, ReadsFilesOfAnySize) {
  std::string path = device.disk().root() + "/film";
  std::string bytes;
  // More than the 4 MiB that digestFile reads at once, so the file takes two pieces. The counting
  // numbers make the pieces differ, so a repeated or swapped piece would change the sum.
  for (int i = 0; bytes.size() < 5'000'000; i++) bytes += std::to_string(i) + "\r\n";
  device.disk().openToAppend(path)->write(bytes);
  EXPECT_EQ(HxDigest::digestFile(path, "SHA256").bytes, HxDigest::digest(bytes, "SHA256").bytes);
  EXPECT_THROW(HxDigest::digestFile(path + "s", "SHA256"), Error);
}

TEST_F(HxDigestTest, RecognisesPasswords) {
  // The cost 2 keeps the test fast. The last check uses the default cost, which must give another
  // hash for the same password and salt.
  std::string kept = HxDigest::ofPassword("secret", "salt", 2).hex;
  EXPECT_EQ(HxDigest::ofPassword("secret", "salt", 2).hex, kept);
  EXPECT_NE(HxDigest::ofPassword("Secret", "salt", 2).hex, kept);
  EXPECT_NE(HxDigest::ofPassword("secret", "pepper", 2).hex, kept);
  EXPECT_NE(HxDigest::ofPassword("secret", "salt").hex, kept);
}

}  // namespace
}  // namespace talvo
