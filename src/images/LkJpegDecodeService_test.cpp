/*
 * Sends requests through a real worker, so that registration, message passing and decoding are
 * tested together, and reads the reference size of JPEGs directly. Outcomes are compared as text,
 * including the exact error messages.
 */
#include "images/LkJpegDecodeService.h"

#include "images/ImagesModules.h"
#include "images/LkJpegDecodeServiceEPInit.h"
#include "images/PicturesFixture.h"
#include "images/ZuReferenceDimension.h"
#include "runtime/workers/HxWorkerThread.h"
#include "testing/Simulated.h"
#include "util/LkData.h"

namespace talvo {
namespace {

using namespace pictures;
using ZuReferenceDimension::getReferenceDimensions;

struct LkJpegDecodeServiceTest : sim::Simulated {};

TEST_F(LkJpegDecodeServiceTest, AWorkerDecodesForTheScreen) {
  // The modules have to be registered first, since the worker finds its code by name.
  ImagesModules::addTo(device.process().modules());
  auto worker = make<HxWorkerThread>(LkJpegDecodeServiceEPInit::kWorker);
  auto decoded = [&](const Value& data, std::optional<double> size) {
    return outcomeOf(worker->requestP(LkJpegDecodeServiceEPInit::decode(data, size)));
  };
  const auto jpeg = LkData::make(Jpeg::encode(flag({1024, 768}), 80));
  EXPECT_EQ(decoded(jpeg, {}), "data, picture 1024 × 768");
  // The longer side becomes 720, and the other 768 × 720 / 1024 = 540.
  EXPECT_EQ(decoded(jpeg, 720), "data, picture 720 × 540");
  EXPECT_EQ(decoded(jpeg, 2000), "data, picture 1024 × 768");
  EXPECT_EQ(decoded(LkData::make("no JPEG"), {}), "error, The image data could not be decoded");
  // A value of the wrong type fails its own request, with a message that names the type and the
  // value.
  EXPECT_EQ(decoded(7, {}), "error, Argument to decode was not a LkData, type:  number value: 7");
  worker->close();
}

TEST_F(LkJpegDecodeServiceTest, RenditionsKnowTheSizeOfTheirPhoto) {
  auto sizeIn = [](const std::string& file) { return getReferenceDimensions(*LkData::make(file)); };
  // The third argument is the size of the original photo, which the JPEG carries along. Without
  // it, the JPEG's own size is the answer.
  EXPECT_EQ(sizeIn(Jpeg::encode(flag(), 80, {4000, 3000})), (Size{4000, 3000}));
  EXPECT_EQ(sizeIn(Jpeg::encode(flag({640, 480}), 80)), (Size{640, 480}));
  // Unreadable bytes give no size here, instead of an Error.
  EXPECT_EQ(sizeIn("no JPEG"), std::nullopt);
}

}  // namespace
}  // namespace talvo
