/*
 * Builds small JPEG and TIFF files with chosen metadata, passes them through Picture, and checks
 * what is read from them or carried into a new JPEG. The helpers return whole files as strings,
 * made with Exiv2 or libtiff, or by splicing in the EXIF segment of a sample. Tests of removal
 * search the raw bytes of the result, so an old text is found in whatever field it still stands
 * readable. A Picture only views its bytes, so the string has to outlive it.
 */
#include "images/Metadata.h"

#include <exiv2/exiv2.hpp>

#include "images/Jpeg.h"
#include "images/PicturesFixture.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using namespace pictures;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

using Entries = std::multimap<std::string, std::string>;

/// A JPEG with entries of EXIF, IPTC and XMP.
std::string withEntries(const Entries& entries) {
  const std::string jpeg = Jpeg::encode(flag(), 90);
  auto image = Exiv2::ImageFactory::open(reinterpret_cast<const Exiv2::byte*>(jpeg.data()),
                                         static_cast<long>(jpeg.size()));
  for (auto& [name, value] : entries) {
    if (name.starts_with("Exif")) image->exifData()[name] = value;
    if (name.starts_with("Iptc")) image->iptcData()[name] = value;
    if (name.starts_with("Xmp")) image->xmpData()[name] = value;
  }
  image->writeMetadata();
  std::string file(image->io().size(), '\0');
  // The file exists only in memory. Opening it again sets the position back to the start, so that
  // the read gets all of it.
  image->io().open();
  image->io().read(reinterpret_cast<Exiv2::byte*>(file.data()), static_cast<long>(file.size()));
  return file;
}

// ElementsAre wants exactly one keyword, so the second case shows that keywords of XMP aren't
// added to those of IPTC, and the third that they count when IPTC has none.
TEST(MetadataTest, ReadsTextsHoweverTheyAreWritten) {
  // The texts that aren't UTF-8 are Windows-1252, where \x96 is a dash and \x80 the euro sign; in
  // Latin-1 both would be control characters. The literal with \xdf ends before the "e", which
  // would otherwise count as a further hexadecimal digit.
  const struct {
    Entries entries;
    const char* keyword;
    std::optional<std::string> description;
  } cases[] = {
      {{{"Iptc.Application2.Keywords", "Z\xfcrich"}}, "Zürich", std::nullopt},
      {{{"Iptc.Application2.Keywords", "Zürich"}, {"Xmp.dc.subject", "Bern"}},
       "Zürich",
       std::nullopt},
      {{{"Xmp.dc.subject", "Zürich"}, {"Xmp.dc.description", "Der See"}}, "Zürich", "Der See"},
      {{{"Iptc.Application2.Keywords", "See"},
        {"Iptc.Application2.Caption",
         "Gr\xfc\xdf"
         "e \x96 5 \x80"}},
       "See",
       "Grüße – 5 €"},
  };
  for (const auto& each : cases) {
    const std::string file = withEntries(each.entries);
    // This has to be a copy: metadata() returns a reference into the temporary Picture, which is
    // gone after this line.
    const Metadata::Facts facts = Picture(file).metadata();
    EXPECT_THAT(facts.keywords, ElementsAre(each.keyword));
    EXPECT_EQ(facts.description, each.description);
  }
}

/// A JPEG with the EXIF data of another file, which is in that file's first segment.
std::string withExifOf(const std::filesystem::path& path) {
  const std::string other = fileAt(path);
  // The first segment's marker is at 2 and its length at 4, high byte first: 0x12 0x34 make 0x12 *
  // 256 + 0x34 = 4660. Without the casts, a char from 0x80 up could count as negative.
  const size_t size = static_cast<uint8_t>(other[4]) * 256U + static_cast<uint8_t>(other[5]);
  // The length counts its own two bytes but not the marker's, hence the 2 more. The segment lands
  // right behind the two bytes that start the new JPEG.
  return Jpeg::encode(flag(), 90).insert(2, other, 2, size + 2);
}

TEST(MetadataTest, DamagedEntriesLeaveThePictureAsItIs) {
  for (const char* name : {"huge_tag_exif.jpg", "infinite_loop_exif.jpg", "max_uint32_exif.jpg"}) {
    const std::string file = withExifOf(kExif / "corrupt" / name);
    const Picture picture(file);
    EXPECT_EQ(colorsOf(picture.pixels()), "red green, blue white") << name;
  }
}

TEST(MetadataTest, APictureThatWasCroppedDoesNotContainTheWholeOneAnyMore) {
  const std::string cropped = Jpeg::encode(flag({20, 20}), 90);
  for (const char* camera : {"2007-05-12-08-19-07", "2007-02-02-18-13-29", "2099-08-12-19-59-29",
                             "2009-06-20-07-59-05"}) {
    const std::string file =
        withExifOf(kExif / "samples" / (std::string(camera) + "-sep-" + camera + "a.jpg"));
    const std::string result = Picture(file).withMetadata(cropped, {});
    EXPECT_GT(result.size(), cropped.size() + 200) << "with what the camera noted";
    // These bytes start a JPEG, so finding them again would mean an embedded preview. The search
    // begins at 1 to pass over the start of the result itself. Compressed pixels can't match, as
    // 0xd8 never follows 0xff there.
    EXPECT_EQ(result.find("\xff\xd8\xff", 1), result.npos) << camera;
  }
}

/// A TIFF file of a camera named "Talvo", with further tags.
std::string tiffWith(const std::function<void(TIFF*)>& describe) {
  return tiffOf(
      {160, 120},
      [&](TIFF* tiff) {
        TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISBLACK);
        TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, 8);
        TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, 1);
        TIFFSetField(tiff, TIFFTAG_MAKE, "Talvo");
        describe(tiff);
      },
      [](int) { return std::string(160, '\0'); });
}

TEST(MetadataTest, AJpegMadeFromATiffHasNoneOfItsOtherMetadata) {
  const std::string secret = "At the clinic", layers(5000, '*');
  const std::string file = tiffWith([&](TIFF* tiff) {
    for (int tag : {TIFFTAG_XMLPACKET, TIFFTAG_PHOTOSHOP})
      TIFFSetField(tiff, tag, secret.size(), secret.data());
    TIFFSetField(tiff, TIFFTAG_IMAGESOURCEDATA, layers.size(), layers.data());
  });
  // If the text weren't readable in the TIFF, its absence from the result would prove nothing.
  ASSERT_THAT(file, HasSubstr(secret));
  const std::string result = Picture(file).withMetadata(Jpeg::encode(flag({80, 60}), 90), {});
  EXPECT_THAT(result,
              testing::AllOf(HasSubstr("Talvo"), Not(HasSubstr(secret)), Not(HasSubstr("****"))));
}

TEST(MetadataTest, XmpThatIsTooLongForAJpegLeavesRoomForTheRest) {
  // A JPEG segment gives its length in two bytes, so it can't hold these 100,000 asterisks. The
  // city is in the same XMP packet, and has to arrive although its neighbour doesn't fit.
  const std::string xmp =
      "<x:xmpmeta xmlns:x='adobe:ns:meta/'><rdf:RDF "
      "xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description "
      "xmlns:photoshop='http://ns.adobe.com/photoshop/1.0/' photoshop:City='Bergen' "
      "photoshop:History='" +
      std::string(100'000, '*') + "'/></rdf:RDF></x:xmpmeta>";
  const std::string file =
      tiffWith([&](TIFF* tiff) { TIFFSetField(tiff, TIFFTAG_XMLPACKET, xmp.size(), xmp.data()); });
  EXPECT_THAT(Picture(file).withMetadata(Jpeg::encode(flag(), 90), {}),
              testing::AllOf(HasSubstr("Talvo"), HasSubstr("Bergen")));
}

TEST(MetadataTest, APartOfAPictureDoesNotNameThosePeopleWhoAreInTheRest) {
  // 65 110 110 97 are the character codes of "Anna", so the name is in binary fields, too.
  const std::string file = withEntries({{"Exif.Image.Make", "Panasonic"},
                                        {"Exif.Panasonic.Quality", "2"},
                                        {"Exif.Panasonic.FaceRecInfo", "65 110 110 97"},
                                        {"Iptc.Application2.Keywords", "Anna"},
                                        {"Iptc.Application2.Preview", "65 110 110 97"},
                                        {"Xmp.dc.subject", "Anna"},
                                        {"Xmp.digiKam.TagsList", "People/Anna"},
                                        {"Xmp.iptcExt.PersonInImage", "Anna"},
                                        {"Xmp.mwg-rs.Regions/mwg-rs:Name", "Anna"}});
  auto with = [&](Size size) {
    return Picture(file).withMetadata(Jpeg::encode(flag(size), 90), {});
  };
  // At the source's own size the name stays, so it's the crop below that removes it. withMetadata
  // isn't told of a crop: it has to show from the two pictures, here 60 x 80 against 160 x 120.
  EXPECT_THAT(with(Picture(file).size()), HasSubstr("Anna"));
  EXPECT_THAT(with({60, 80}), testing::AllOf(HasSubstr("Panasonic"), Not(HasSubstr("Anna"))));
}

TEST(MetadataTest, AJpegDoesNotContainTheTextsOfHiddenLayers) {
  const std::string file =
      withEntries({{"Xmp.photoshop.TextLayers/photoshop:LayerText", "At the clinic"}});
  ASSERT_THAT(file, HasSubstr("clinic"));
  EXPECT_THAT(Picture(file).withMetadata(Jpeg::encode(flag(), 90), {}), Not(HasSubstr("clinic")));
}

TEST(MetadataTest, ADescriptionThatWasChangedOrRemovedIsNowhereAnyMore) {
  const std::string file = withEntries({{"Exif.Image.ImageDescription", "At the clinic"},
                                        {"Exif.Photo.UserComment", "charset=Ascii At the clinic"},
                                        {"Iptc.Application2.Caption", "At the clinic"},
                                        {"Iptc.Application2.Headline", "At the clinic"},
                                        {"Xmp.dc.description", "lang=de At the clinic"},
                                        {"Xmp.dc.title", "lang=x-default At the clinic"},
                                        {"Xmp.tiff.ImageDescription", "At the clinic"}});
  for (const std::optional<std::string>& now : {std::optional<std::string>("Anna"), {}}) {
    const std::string result =
        Picture(file).withMetadata(Jpeg::encode(flag(), 90), {.description = now});
    // The raw bytes also reveal copies that Metadata::read might pass over. The next check shows
    // that the new description can be read back, and that without one, no old field takes its
    // place.
    EXPECT_EQ(result.find("clinic"), result.npos);
    EXPECT_EQ(Picture(result).metadata().description, now);
  }
}

TEST(MetadataTest, ACamerasNameIsNotShownInPlaceOfTheDescription) {
  const std::string file = withEntries({{"Exif.Image.ImageDescription", "DIGITAL CAMERA"}});
  const std::string described =
      Picture(file).withMetadata(Jpeg::encode(flag(), 90), {.description = "Fjord"});
  EXPECT_THAT(described, testing::AllOf(HasSubstr("Fjord"), Not(HasSubstr("DIGITAL CAMERA"))));
}

TEST(MetadataTest, ACorrectedDateIsTheOnlyOne) {
  const std::string file = withEntries({{"Exif.Photo.DateTimeOriginal", "2014:01:01 10:00:00"},
                                        {"Exif.Photo.OffsetTimeOriginal", "+01:00"},
                                        {"Iptc.Application2.DateCreated", "2014-01-01"},
                                        {"Xmp.photoshop.DateCreated", "2014-01-01T10:00:00"},
                                        {"Xmp.exif.DateTimeOriginal", "2014-01-01T10:00:00"}});
  const std::string result =
      Picture(file).withMetadata(Jpeg::encode(flag(), 90), {.captureDate = "2020-02-03T04:05:06"});
  EXPECT_THAT(result, HasSubstr("2020:02:03 04:05:06"));
  // Only the year is searched for, since the fields spell the date differently, such as 2014:01:01
  // and 2014-01-01. The offset belonged to the old time, and would put the new one in a time zone
  // that nobody stated.
  EXPECT_THAT(result, testing::AllOf(Not(HasSubstr("2014")), Not(HasSubstr("+01:00"))));
}

TEST(MetadataTest, CamerasMeanMoreThanSrgbWhenTheySaySo) {
  auto amountOfRedInGreen = [](const Entries& entries) {
    const std::string file = withEntries(entries);
    return Picture(file).pixels().row(30)[ptrdiff_t{4} * 120];
  };
  EXPECT_NEAR(amountOfRedInGreen({{"Exif.Photo.ColorSpace", "1"}}), 20, 5);
  // 65535 means uncalibrated, and R03 is how cameras mark Adobe RGB. The same numbers then mean a
  // stronger green than sRGB has, whose red would be below 0 and is cut off there.
  EXPECT_EQ(amountOfRedInGreen(
                {{"Exif.Photo.ColorSpace", "65535"}, {"Exif.Iop.InteroperabilityIndex", "R03"}}),
            0);
}

}  // namespace
}  // namespace talvo
