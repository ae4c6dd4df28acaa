/*
 * Tests data blobs: sharing and closing their bytes, computing digests, and saving and mapping
 * files. The file test writes a blob to the simulated disk and reads it back through the function
 * that maps files.
 */
#include "util/LkData.h"

#include "testing/Simulated.h"
#include "util/LkFileUtils.h"

namespace talvo {
namespace {

struct LkDataTest : sim::Simulated {};

TEST_F(LkDataTest, ReleasesItsBytesWhenClosed) {
  auto data = LkData::make("123abc");
  // The copy shares the bytes but is closed separately, so it must stay readable after the first
  // blob is closed.
  auto copy = LkData::make(*data);
  EXPECT_TRUE(LkData::isData(data));
  EXPECT_EQ(LkData::length(data), 6U);
  EXPECT_EQ(Value(data).toText(), "123abc");
  // A text isn't a blob, so even "xyz" has the length 0 here.
  for (const Value& other : {Value("xyz"), Value(19), Value()}) {
    EXPECT_FALSE(LkData::isData(other));
    EXPECT_EQ(LkData::length(other), 0U);
  }
  data->close();
  EXPECT_THROW(data->view(), Error);
  // A closed blob can't be packed into plain values either.
  EXPECT_THROW(PlainValues(Value(data)), Error);
  EXPECT_EQ(copy->view(), "123abc");
}

TEST_F(LkDataTest, Digests) {
  std::string smiles;
  // This makes 256 * 8 = 2048 bytes, so the digests have to process many blocks, whereas "123abc"
  // fits into one.
  for (int i = 0; i < 256; i++) smiles += "smile!! ";
  // The results of md5sum, sha1sum and so on.
  const struct {
    const char *algorithm, *ofText, *ofSmiles;
  } cases[] = {
      {"MD5", "a906449d5769fa7361d7ecc6aa3f6d28", "422a1740794ba84190fe6e4d178f5c0d"},
      {"SHA1", "4be30d9814c6d4e9800e0d2ea9ec9fb00efa887b",
       "a6e6f03a0c8a4e6c8096dda7c7ab199b7edcc850"},
      {"SHA256", "dd130a849d7b29e5541b05d2f7f86a4acd4f1ec598c1c9438783f56bc4f0ff80",
       "ebc83f059131be564238b82207818f5d843a812155d9b85efb640a445a8ba1ce"},
      {"SHA384",
       "40889bd7aee5be35f9d713c4f51ff00fe2099fd901d094284d6edc9aa39ec096cebe9547d3cbaf1f"
       "35101a6489f033c3",
       "c86ee2fac94384f2225ffc3b399fa2771ad67c0af3c0901a290d626c0e16b06e3143c9f9bf521252"
       "ac174340b1d8353a"},
      {"SHA512",
       "7b6ad79b346fb6951275343948e13c1b4ebca82a5452a6c5d15684377f096ca927506a23a847e6e0"
       "46061399631b16fc2820c8b0e02d0ea87aa5a203a77c2a7e",
       "976ce700d2b79bf089e40305e965426505434d62c4f2bf8d6c53a04bfe002df76e53274a0b84747b"
       "79693cdc3c045aa2999b901c1ae0a8aaebe3bae35d10c1c0"},
  };
  for (auto& [algorithm, ofText, ofSmiles] : cases) {
    // The text goes through the overload for bytes, and the blob below through the one for blobs.
    EXPECT_EQ(LkData::digest("123abc", algorithm), ofText);
    EXPECT_EQ(LkData::digest(*LkData::make(smiles), algorithm), ofSmiles);
  }
  // An unknown algorithm raises an Error instead of giving an empty digest.
  EXPECT_THROW(LkData::digest("123abc", "CRC32"), Error);
}

TEST_F(LkDataTest, MapsAndSavesFiles) {
  std::string path = device.disk().root() + "/a.jpg";
  // A missing file gives null, not an Error.
  EXPECT_EQ(LkData::memoryMappedContentsOfFile(path), nullptr);
  auto data = LkData::make("Norway");
  // The name is still free, so the path comes back unchanged.
  EXPECT_EQ(LkData::saveToUniquelyNamedFile(*data, path)[0], path);
  auto mapped = LkData::memoryMappedContentsOfFile(path);
  // The file is removed while the blob is in use; its contents must remain readable.
  EXPECT_TRUE(LkFileUtils::remove(path).isData());
  EXPECT_EQ(PlainValues(Value(mapped)).values()[0].toText(), "Norway");
}

}  // namespace
}  // namespace talvo
